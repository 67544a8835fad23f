// Formatted JSON of every shape and size in the text view, and its check.
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type JsonSite, startJsonSite, switchTo, topRow } from './json-site.ts';

/**
 * One build serves all tests; each opens its own file through it.
 */
let site: JsonSite;
beforeAll(async () => {
  site = await startJsonSite();
});
// `site` is unset when the start failed, and the closing must not hide that error behind another.
afterAll(() => site?.close());

describe('a document', () => {
  it('is shown formatted at the line that was read, and leads back to it', async () => {
    const page = await site.open('pretty');
    // Lines are counted from 0 here, while the labels on the rows start at 1.
    await page.evaluate(() => jsonHarness.view.gotoLine(507));
    const read = await topRow(page);
    expect(await switchTo(page, 'json')).toMatchObject({ changed: true, mode: 'json', truncated: false });
    const formatted = await topRow(page);
    // Compared without the indents: the file is indented by four spaces, the formatted text by
    // two.
    expect(formatted.text.trim()).toBe(read.text.trim());
    expect(
      await page.evaluate(() => jsonHarness.view.originalLineOf(jsonHarness.view.list.currentLine)),
    ).toBe(507);

    // Both ways must come back to the very row, not just near it, as long as the reader has not
    // moved in between.
    await switchTo(page, 'plain');
    expect(await topRow(page)).toEqual(read);
    await switchTo(page, 'json');
    expect(await topRow(page)).toEqual(formatted);
    // From another place it leads to the line of that place.
    await page.evaluate(() => jsonHarness.view.gotoLine(jsonHarness.modes.jsonViewLineOf(2000)));
    await switchTo(page, 'plain');
    expect((await topRow(page)).number).toBe('2001');
  });

  it('folds, and keeps the numbers of its lines', async () => {
    const page = await site.open('pretty');
    await switchTo(page, 'json');
    // Row 4 opens the first order, which closes on row 19. Folding hides the 14 rows between them,
    // and the rows after it keep their numbers.
    await page.click('[data-line="4"] .json-fold-toggle');
    expect(await page.evaluate(() => jsonHarness.rows().slice(0, 2))).toEqual([
      { number: '4', text: '    { ⟨14行⟩' },
      { number: '19', text: '    },' },
    ]);
    // The button of the same node stays the one that keys press.
    await page.focus('[data-line="4"] .json-fold-toggle');
    // The label names what the button will do next: Enter unfolds the node, so it then offers to
    // fold, and the space key turns that round. Focus has to survive both changes for the second
    // key to arrive.
    await page.keyboard.press('Enter');
    expect(await page.locator(':focus').getAttribute('aria-label')).toBe('折叠第 4 行');
    await page.keyboard.press(' ');
    expect(await page.locator(':focus').getAttribute('aria-label')).toBe('展开第 4 行');

    // The order on row 4 is still folded from above, so `all` lacks its 14 rows and the total at
    // the end is larger by just that. A second call in the same direction reports false because
    // nothing changes. Folded to the top level, five rows are left: the two outer braces, the
    // version, and the opening and closing rows of the orders.
    const folds = await page.evaluate(() => {
      const { modes, view } = jsonHarness;
      const all = view.list.totalLines;
      const changes = [
        modes.collapseJsonToTopLevel(),
        modes.collapseJsonToTopLevel(),
        view.list.totalLines,
        modes.expandAllJsonFolds(),
        modes.expandAllJsonFolds(),
      ];
      return { changes, hidden: view.list.totalLines - all };
    });
    expect(folds).toEqual({ changes: [true, false, 5, true, false], hidden: 14 });
  });

  it('in one line of 20 MB is formatted while the page answers input', async () => {
    const page = await site.open('oneLine');
    const { deafMs, result } = await page.evaluate(() =>
      jsonHarness.deafWhile(() => jsonHarness.modes.setViewMode('json')),
    );
    // 10,000 records of 17 rows each and the two brackets around them.
    expect(result).toMatchObject({ changed: true, expanded: 170_002 });
    // The limit is a share of the time the formatting itself took, so it holds on slow and fast
    // machines alike.
    expect(deafMs).toBeLessThan(result.ms! / 5);
    await page.evaluate(() => jsonHarness.view.gotoLine(100_000));
    const read = await topRow(page);
    expect(read.number).toBe('100001');
    const reads = () => page.evaluate(() => jsonHarness.api.reads.length);
    // Taken after `topRow` has rested, so that no read of the formatted view is counted against
    // the way back.
    const before = await reads();
    const shownAfter = await page.evaluate(async () => {
      const start = performance.now();
      await jsonHarness.modes.setViewMode('plain');
      // The switch may resolve before anything is painted; three frames bring the drawing into the
      // measured time.
      for (let frames = 0; frames < 3; frames++) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    });
    expect(shownAfter).toBeLessThan(5000);
    // Going back to the plain text must not fetch the huge line a second time.
    expect(await reads()).toBe(before);
    await switchTo(page, 'json');
    expect(await topRow(page)).toEqual(read);
  });

  it('is told its true fault', async () => {
    // The extra comma stands after the status of the second order, on row 27. The fault is
    // reported where the parser meets the closing brace instead of a key: row 28, column 9, behind
    // eight spaces.
    const page = await site.open('broken');
    const fault = '第 28 行第 9 列：对象最后一项后面多了逗号';
    expect(await switchTo(page, 'json')).toMatchObject({
      changed: false,
      mode: 'plain',
      error: `${fault} —— 先处理这个错误再展开`,
    });
    const found = await page.evaluate(() => jsonHarness.modes.runJsonLint());
    // The result counts lines from 0 and columns from 1, so 27 here is the row labelled 28 below.
    expect(found).toMatchObject({ ok: false, errors: [{ line: 27, col: 9 }], checked: 1 });
    expect(await page.locator('.json-error .line-no').allTextContents()).toEqual(['28']);
  });

  it('in one line has its notes on the rows they are about', async () => {
    const page = await site.open('noted');
    // Notes do not make a document wrong: `ok` stays true for an integer beyond what a double
    // holds exactly and for a key that comes twice.
    expect(await page.evaluate(() => jsonHarness.modes.runJsonLint())).toMatchObject({
      ok: true,
      notes: [{ code: 'unsafe-integer' }, { code: 'duplicate-key' }],
    });
    await switchTo(page, 'json');
    // Formatted, the id is on row 2. The list of tags takes rows 4 to 7, which puts the second
    // name on row 8.
    expect(await page.locator('.json-note .line-no').allTextContents()).toEqual(['2', '8']);
  });
});

describe('a million rows of JSON', () => {
  it('show the line that was read, and the one that is jumped to', async () => {
    const page = await site.open('records');
    await page.evaluate(() => jsonHarness.view.gotoLine(600_000));
    expect(await switchTo(page, 'json')).toMatchObject({ changed: true, estimated: false });
    const shown = () => page.evaluate(() => jsonHarness.rows().map((row) => row.text));
    // Row 600,000 is a multiple of 60, hence "05:0", and leaves 2 when divided by 7, hence INFO.
    expect((await shown()).slice(0, 4)).toEqual([
      '{',
      '  "time": "05:0",',
      '  "level": "INFO",',
      '  "id": 600000,',
    ]);
    // Jumps back, forward and forward again, far enough apart that rows between them have not been
    // read. One target is a multiple of 512.
    for (const line of [301_300, 512 * 900, 600_010]) {
      await page.evaluate((line) => jsonHarness.view.gotoFileLine(line, 'center'), line);
      await topRow(page);
      // The comma and the two spaces are part of the match, so only the id row of exactly this
      // record is found. Its index must lie near the middle of the screen, as 'center' asks.
      const place = (await shown()).indexOf(`  "id": ${line},`);
      expect(place).toBeGreaterThan(10);
      expect(place).toBeLessThan(22);
    }
    await page.evaluate(() => jsonHarness.view.gotoEnd());
    await topRow(page);
    expect((await shown()).at(-1)).toBe('}');
    await switchTo(page, 'plain');
    // The top row of the last screen is less than fifty records from the end, so the plain text
    // opens at the end as well.
    expect(Number((await topRow(page)).number)).toBeGreaterThan(999_950);
  });

  it('stay where they are while the wheel brings unread ones', async () => {
    const page = await site.open('records');
    await switchTo(page, 'json');
    // Into the second of the blocks in memory: a few strokes up, the one before them is needed.
    await page.evaluate(async () => {
      const { modes, view, rest } = jsonHarness;
      // Row 210,100 lies in a stretch with traces (210,100 / 700 is 300, a multiple of 3), where
      // records take many more rows than elsewhere.
      view.gotoLine(modes.jsonViewLineOf(700 * 300 + 100));
      await rest();
      const { blocks, blockSize } = modes.json.window!;
      const second = [...blocks.keys()].sort((a, b) => a - b).find((block) => block > 2)! + 1;
      view.gotoLine(modes.jsonViewLineOf(second * blockSize + 12));
    });
    await topRow(page);
    // The wheel acts on what is under the pointer, so it has to be over the text first.
    await page.mouse.move(500, 300);
    // Gives the top of each visible id row in pixels, once two looks 80 ms apart agree. Ids serve
    // as keys because row numbers may shift when estimated rows above are replaced by real ones.
    const places = async () => {
      const tops = await page.evaluate(async () => {
        const tops = () =>
          [...document.querySelectorAll('.line')].flatMap((row): [string, number][] => {
            const id = /"id": \d+/.exec(row.textContent)?.[0];
            return id ? [[id, Math.round(row.getBoundingClientRect().top)]] : [];
          });
        for (let before = ''; before !== String(tops()); ) {
          before = String(tops());
          await new Promise((resolve) => setTimeout(resolve, 80));
        }
        return tops();
      });
      return new Map(tops);
    };
    const reads = await page.evaluate(() => jsonHarness.api.reads.length);
    let before = await places();
    // Strokes go on until one has caused a read. That stroke is measured too, since the condition
    // is looked at again only after the body; the limit of 200 stops a run in which no read ever
    // comes.
    for (let stroke = 0; (await page.evaluate(() => jsonHarness.api.reads.length)) === reads; stroke++) {
      expect(stroke).toBeLessThan(200);
      await page.mouse.wheel(0, -500);
      const after = await places();
      const shared = [...before.keys()].filter((id) => after.has(id));
      // A stroke of -500 moves the text down by 500 pixels. Any other shift of an id seen before
      // and after means that the rows jumped.
      for (const id of shared) expect(Math.abs(after.get(id)! - before.get(id)! - 500)).toBeLessThan(3);
      before = after;
    }
  });

  it('stay where they are while the minimap reads the rows around a hit', async () => {
    const page = await site.open('records');
    await switchTo(page, 'json');
    const tops = await page.evaluate(async () => {
      const { view, rows, rest } = jsonHarness;
      view.gotoFileLine(300_000);
      await rest();
      const before = rows()[0]!.text;
      // One hit lies below the rows shown and one above them. A change in the height above is what
      // could push the text away.
      for (const hit of [300_900, 299_200]) {
        const row = view.viewLineOf(hit);
        await view.fetchLinesFor(row - 100, 300);
        await rest();
      }
      return [before, rows()[0]!.text];
    });
    expect(tops[1]).toBe(tops[0]);
  });

  it('are checked until enough is found', async () => {
    const page = await site.open('faulty');
    const found = await page.evaluate(async () => {
      const found = await jsonHarness.modes.runJsonLint();
      // Only the number of errors crosses over from the page; the test needs none of their
      // contents.
      return found.cancelled ? null : { ...found, errors: found.errors.length };
    });
    // Faults begin at row 1000, so the 500th is found in row 1499, yet 2000 rows count as checked.
    expect(found).toMatchObject({ ok: false, errors: 500, checked: 2000, truncated: true, shape: 'lines' });
  });
});

it('ends with the last row, however much longer the rows became', async () => {
  const page = await site.open('growing');
  await switchTo(page, 'json');
  // Later records hold longer lists, so a total judged by the first ones is too low, and the end
  // must still be the real end.
  await page.evaluate(() => jsonHarness.view.gotoEnd());
  await topRow(page);
  const { last, total } = await page.evaluate(() => ({
    last: Number(jsonHarness.rows().at(-1)?.number),
    total: jsonHarness.view.list.totalLines,
  }));
  // Labels start at 1, so the label of the last row equals the number of rows.
  expect(last).toBe(total);
});

it('shows a log with the JSON inside its lines', async () => {
  const page = await site.open('log');
  expect(await switchTo(page, 'json')).toMatchObject({ changed: true });
  // The words before the record get a row of their own, and the labels count the formatted rows,
  // not those of the log.
  expect(await page.evaluate(() => jsonHarness.rows().slice(0, 3))).toEqual([
    { number: '1', text: '2026-12-30 05:12:00 INFO' },
    { number: '2', text: '{' },
    { number: '3', text: '  "time": "05:0",' },
  ]);
});
