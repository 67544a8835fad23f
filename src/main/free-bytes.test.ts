import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, it } from 'vitest';
import { freeBytesOf } from './free-bytes.ts';

/** Has no blocks, as network places that can't tell how full they are. */
const NO_BLOCKS = '/proc';

it.runIf(existsSync(NO_BLOCKS))('takes no place for full that can not tell', async () => {
  expect(await freeBytesOf(NO_BLOCKS)).toBeNull();
  expect(await freeBytesOf(tmpdir())).toBeGreaterThan(0);
});
