/**
 * Kills processes while they write all that is kept about a folder's files, and looks at what is left: each file must be
 * whole, and hold at least what its writer was told is kept. Two writers at a time share the folder, each with data of
 * its own, as two applications would.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { build } from 'esbuild';

export const name = 'Writers killed while they write';

const KILLS = 1000;
/** Pairs that work side by side, each on a folder of its own. */
const FOLDERS = 3;
const LONGEST_LIFE_MS = 60;

/** Writes a rising number everywhere, and prints it once all stores have confirmed it. */
const WRITER = `
  import { openProject } from './src/main/project/store.ts';
  import { RecentFolders } from './src/main/recent/recent-folders.ts';
  import { writeJSONAtomic } from './src/main/stored/json.ts';
  const [root, userDataDir, writer, first] = process.argv.slice(2);
  const store = openProject(root, { userDataDir });
  const session = new RecentFolders(userDataDir);
  const file = root + '/' + writer + '.txt';
  const confirm = async (save) => { while ((await save()) === false); };
  let rev = (await store.readAnnotations(file)).rev ?? 0;
  for (let n = Number(first); ; n++) {
    const note = { id: 'n' + n };
    await Promise.all([
      confirm(() => store.writePosition(file, { kind: 'text', line: n })),
      confirm(() => store.writeNarration(file, { domain: 'text', line: n })),
      confirm(() => store.writeFog(file, [[n, 0, 1]])),
      confirm(() => store.writeView(file, { n })),
      confirm(async () => { const reply = await store.addAnnotation(file, note, rev); rev = reply.rev ?? reply.currentRev ?? rev; return reply.ok === true; }),
      session.recordActivity({ root, filePath: file, position: { kind: 'text', line: n } }),
      writeJSONAtomic(userDataDir + '/prefs.json', { n }),
    ]);
    console.log(n);
  }
`;

interface Writer {
  readonly name: string;
  readonly userDataDir: string;
  confirmed: number;
}

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'kills-'));
  const script = path.join(folder, 'writer.mjs');
  await build({
    stdin: { contents: WRITER, resolveDir: process.cwd(), loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: script,
    logLevel: 'error',
  });
  let kills = 0;
  let confirmed = 0;
  const faults: string[] = [];

  async function live(root: string, writer: Writer): Promise<void> {
    const args = [script, root, writer.userDataDir, writer.name, String(writer.confirmed + 1)];
    const child: ChildProcess = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
    const ended = once(child, 'close');
    const lines = createInterface({ input: child.stdout! });
    lines.on('line', (line) => {
      writer.confirmed = Number(line);
      confirmed++;
    });
    await once(lines, 'line');
    await sleep(Math.random() * LONGEST_LIFE_MS);
    child.kill('SIGKILL');
    await ended;
    kills++;
  }

  async function work(index: number): Promise<void> {
    const root = path.join(folder, `shared-${index}`);
    mkdirSync(root);
    const writers = ['one', 'two'].map((each): Writer => {
      return { name: each, userDataDir: path.join(folder, `${each}-${index}`), confirmed: 0 };
    });
    const workOn = async (writer: Writer) => {
      while (kills < KILLS && faults.length === 0) {
        await live(root, writer);
        faults.push(...faultsOf(root, writer));
      }
    };
    await Promise.all(writers.map(workOn));
  }

  try {
    await Promise.all(Array.from({ length: FOLDERS }, (_, index) => work(index)));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  if (faults.length > 0) throw new Error(faults.join('\n'));
  console.log(`  ${kills} killed, ${confirmed} rounds of saves confirmed: no file damaged, nothing lost`);
}

/** What is damaged, or holds less than was confirmed. A later number may be there: its confirmation was cut off. */
function faultsOf(root: string, { name: writer, userDataDir, confirmed }: Writer): string[] {
  const state = path.join(userDataDir, 'state', readdirSync(path.join(userDataDir, 'state'))[0]!);
  const config = path.join(root, '.kovi-reader');
  const notes = path.join(config, 'annotations');
  const ownNotes = readdirSync(notes).find((file) => file.startsWith(writer))!;
  const key = `${writer}.txt`;
  const kept: readonly (readonly [file: string, numberOf: (content: Stored) => number])[] = [
    [path.join(state, 'positions.json'), (content) => content.positions[key].line],
    [path.join(state, 'narration.json'), (content) => content.positions[key].line],
    [path.join(state, 'fog.json'), (content) => content.fogs[key][0][0]],
    [path.join(config, 'views.json'), (content) => content[key].n],
    [path.join(notes, ownNotes), (content) => content.annotations.length],
    [path.join(userDataDir, 'session.json'), (content) => content.recent[0].position.line],
    [path.join(userDataDir, 'prefs.json'), (content) => content.n],
  ];
  return kept.flatMap(([file, numberOf]) => {
    try {
      const found = numberOf(JSON.parse(readFileSync(file, 'utf8')));
      return found >= confirmed ? [] : [`${file}: ${found} instead of ${confirmed}`];
    } catch (error) {
      return [`${file}: ${error}`];
    }
  });
}

// biome-ignore lint/suspicious/noExplicitAny: whatever stands in a stored file, a missing part is a fault found above
type Stored = any;
