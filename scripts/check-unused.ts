// Fails on files, exports, methods and packages that nothing uses. Code that only tests reach counts as unused, unless
// `waiting-code.json` lists it under its caller: another program, system or service, or older data.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { findUnusedMethods } from './unused-methods.ts';
import waitingCode from './waiting-code.json' with { type: 'json' };

type KnipIssues = { file: string } & Record<string, { name: string }[]>;

const kinds = ['files', 'exports', 'types', 'dependencies', 'devDependencies', 'unlisted'];

/** Returns what knip reports, as "path" for a whole file and "path#name" for an export or a package. */
async function findUnused(...flags: string[]): Promise<string[]> {
  const { stdout } = await promisify(execFile)(
    process.execPath,
    ['node_modules/knip/bin/knip.js', '--reporter=json', '--no-exit-code', ...flags],
    { maxBuffer: 2 ** 26 },
  );
  const { issues } = JSON.parse(stdout) as { issues: KnipIssues[] };
  return issues.flatMap((issue) =>
    kinds.flatMap((kind) =>
      (issue[kind] ?? []).map(({ name }) =>
        kind === 'files' ? issue.file : `${issue.file}#${name}`,
      ),
    ),
  );
}

/** The lists through which the application finds what a feature declares, by the end of the declaring file's name. */
const lists = {
  'texts.ts': 'src/shared/locale/declared-texts.ts',
  '/contribution.ts': 'src/renderer/features/default-contributions.ts',
  '/router.ts': 'src/main/rpc/router.ts',
  '/startup.ts': 'src/main/startup/declared-tasks.ts',
};

function describeUnused(name: string): string {
  const list = Object.entries(lists).find(([ending]) => name.endsWith(ending))?.[1];
  return list ? `Unused: ${name}: add it to ${list}` : `Unused: ${name}`;
}

const [withTests, inProduction] = await Promise.all([findUnused(), findUnused('--production')]);
const unused = new Set([...withTests, ...inProduction, ...findUnusedMethods()]);
const waiting = new Set<string>(Object.values(waitingCode).flat());
const isWaiting = (name: string): boolean => waiting.has(name) || waiting.has(name.split('#')[0]!);

const problems = [
  ...[...unused].filter((name) => !isWaiting(name)).map(describeUnused),
  ...[...waiting]
    .filter((name) => !unused.has(name))
    .map((name) => `In use or gone, so remove it from scripts/waiting-code.json: ${name}`),
];
for (const problem of problems) console.error(problem);
process.exitCode = problems.length > 0 ? 1 : 0;
