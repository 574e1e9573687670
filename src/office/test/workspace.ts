import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Readable } from 'node:stream';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { unzipSync, zipSync } from 'fflate';
import { afterAll, beforeAll, type TestContext, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { requireSystemProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { putDocumentFirst } from '#shared/office-skills.ts';
import { runCommand } from '../common/command-line.ts';
import { installReviewMacro } from './review-macro.ts';

const execute = promisify(execFile);
const timeoutMs = 120_000;

export const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==',
  'base64',
);

export const chartBlock = [
  '```chart',
  '{"type":"column","title":"Revenue","categories":["Q1","二季度"],"series":[{"name":"2026","values":[417,463]}]}',
  '```',
].join('\n');

/**
 * Keeps LibreOffice running for a test file, because its start takes thirty times as long as a conversion. A later
 * `soffice` with the same profile hands its work to the running one, which stays for as long as a document is open.
 */
class ResidentOffice {
  readonly #root: string;
  #started: Promise<ChildProcess> | undefined;

  constructor(root: string) {
    this.#root = root;
  }

  async convert(program: string, args: string[], cwd: string): Promise<void> {
    await (this.#started ??= this.#start(program));
    await execute(program, [...this.#options, ...args], { cwd });
  }

  async stop(): Promise<void> {
    const child = await this.#started?.catch(() => undefined);
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const ended = once(child, 'exit');
    process.kill(-child.pid!, 'SIGKILL');
    await ended;
  }

  get #options(): string[] {
    const profile = pathToFileURL(path.join(this.#root, 'profile')).href;
    return [`-env:UserInstallation=${profile}`, '--headless', '--norestore'];
  }

  async #start(program: string): Promise<ChildProcess> {
    writeFileSync(path.join(this.#root, 'open.txt'), 'Open');
    // The program is a script, which starts the real one in the same process group.
    const options = { cwd: this.#root, stdio: 'ignore', detached: true } as const;
    const child = spawn(program, [...this.#options, 'open.txt'], options);
    await eventually(() => existsSync(path.join(this.#root, '.~lock.open.txt#'))).toBe(true);
    return child;
  }
}

/** Returns a function that gives each test of a file a folder to run commands of the skills in. */
export function useOfficeSkills() {
  let root = '';
  let office: ResidentOffice;
  vi.setConfig({ testTimeout: timeoutMs });
  beforeAll(() => {
    vi.stubGlobal('PDF_READER_DIRECTORY', path.resolve('node_modules/pdfjs-dist'));
    root = mkdtempSync(path.join(tmpdir(), 'office-'));
    office = new ResidentOffice(root);
  });
  afterAll(async () => {
    await office.stop();
    rmSync(root, { recursive: true, force: true, maxRetries: 10 });
  });
  return (context: Pick<TestContext, 'skip'>) => createWorkspace(office, context);
}

function createWorkspace(office: ResidentOffice, context: Pick<TestContext, 'skip'>) {
  const cwd = temporaryDirectory();
  const locate = (name: string) => path.join(cwd, name);
  const write = (name: string, content: string | Uint8Array) =>
    writeFileSync(locate(name), content);
  write('dot.png', picture);

  /** Runs a command such as "read a.docx", in this process because a script starts longer than it works. */
  const run = async (command: string, input: string | object = ''): Promise<string> => {
    const args = command.split(' ');
    const [file = ''] = putDocumentFirst(args.slice(1));
    const format = path.extname(file).slice(1).replace(/m$/, 'x').replace('csv', 'xlsx');
    const { commands } = await import(`../${format}/commands.ts`);
    const content = typeof input === 'string' ? input : JSON.stringify(input);
    const previous = process.cwd();
    process.chdir(cwd);
    try {
      return (await runCommand(commands, args, Readable.from([content]))).trimEnd();
    } finally {
      process.chdir(previous);
    }
  };

  /** Converts a file with LibreOffice, and returns the path of the result. */
  const convert = async (name: string, format: string): Promise<string> => {
    const args = ['--convert-to', format, '--outdir', 'converted', name];
    await office.convert(requireSystemProgram('soffice', context), args, cwd);
    return `converted/${path.parse(name).name}.${format}`;
  };

  /** Lets LibreOffice accept all tracked changes in one copy of a document, and reject them in another. */
  const review = async (name: string): Promise<{ accepted: string; rejected: string }> => {
    const program = requireSystemProgram('soffice', context);
    const results = { accepted: `accepted-${name}`, rejected: `rejected-${name}` };
    const files = [name, results.accepted, results.rejected].map(locate);
    await execute(program, installReviewMacro(locate('review-profile'), files), { cwd });
    return results;
  };

  /** Returns the parts of a package, with one character for each byte. */
  const readParts = (name: string): Record<string, string> => {
    const entries = Object.entries(unzipSync(readFileSync(locate(name))));
    return Object.fromEntries(
      entries
        .filter(([part]) => !part.endsWith('/'))
        .map(([part, bytes]) => [part, Buffer.from(bytes).toString('latin1')]),
    );
  };

  return {
    locate,
    write,
    run,
    convert,
    review,
    readParts,
    /** Returns the text that LibreOffice shows, with single spaces. */
    show: async (name: string) =>
      (await run(`read ${await convert(name, 'pdf')}`)).replace(/\s+/g, ' '),
    changePart: (name: string, part: string, change: (xml: string) => string): void => {
      const parts = readParts(name);
      const entries = Object.entries({ ...parts, [part]: change(parts[part] ?? '') });
      write(
        name,
        zipSync(
          Object.fromEntries(entries.map(([key, text]) => [key, Buffer.from(text, 'latin1')])),
        ),
      );
    },
    listChangedParts: (before: string, after: string): string[] => {
      const [old, current] = [readParts(before), readParts(after)];
      return Object.keys({ ...old, ...current })
        .filter((part) => old[part] !== current[part])
        .sort();
    },
  };
}
