import { access, constants, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { runProgram } from '#main/lib/system/run-program.ts';
import { inspectPath, type RuntimeKind } from './installation.ts';
import { assertUnlinkedPath } from './legacy-runtime.ts';

const probeSchema = z.object({
  executable: z.string().refine((file) => path.isAbsolute(file)),
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
});
export type ProbedRuntime = z.infer<typeof probeSchema>;

const probeArguments = {
  python: [
    '-I',
    '-B',
    '-c',
    "import sys,json,ssl,venv; print(json.dumps({'executable':sys.executable,'version':'.'.join(map(str,sys.version_info[:3]))}))",
  ],
  node: [
    '-e',
    'console.log(JSON.stringify({executable:process.execPath,version:process.versions.node}))',
  ],
};

/** Asks an interpreter for its real path and version. Throws if it is not usable. */
export async function probeHostRuntime(
  kind: RuntimeKind,
  executable: string,
  timeout = 5000,
): Promise<ProbedRuntime> {
  const { exitCode, stdout, stderr } = await runProgram(executable, probeArguments[kind], {
    timeout,
    maxOutput: 65_536,
  });
  if (exitCode !== 0)
    throw new Error(stderr.trim() || `${executable} failed: exitCode=${exitCode}`);
  const { data } = probeSchema.safeParse(JSON.parse(stdout));
  if (!data || (kind === 'python' && !data.version.startsWith('3.')))
    throw new Error('运行时探测结果无效');
  return data;
}

/** Throws unless the directory holds a complete runtime for macOS, without links. */
export async function validateLayout(
  kind: RuntimeKind,
  directory: string,
  version: string,
): Promise<void> {
  const [major, minor] = version.split('.');
  const files = {
    python: [
      'bin/python',
      'bin/python3',
      'bin/pip',
      'bin/pip3',
      `lib/python${major}.${minor}/os.py`,
    ],
    node: ['bin/node', 'bin/npm', 'bin/npx', 'lib/node_modules/npm/bin/npm-cli.js'],
  };
  for (const file of files[kind]) {
    inspectPath(directory, file, '托管运行时路径包含链接');
    await assertHasContent(directory, file);
    if (file.startsWith('bin/')) await access(path.join(directory, file), constants.X_OK);
  }
}

/** Throws unless the directory holds a complete runtime for Windows. */
export async function validateRuntimeLayout(
  kind: RuntimeKind,
  directory: string,
  version: string,
  refuseLinks: false | { home: string } = false,
): Promise<void> {
  const [major, minor] = version.split('.');
  const files = {
    python: ['python.exe', `python${major}${minor}.dll`, 'Lib/os.py', 'Lib/venv/__init__.py'],
    node: ['node.exe', 'npm.cmd', 'npx.cmd', 'node_modules/npm/bin/npm-cli.js'],
  };
  for (const file of files[kind]) {
    if (refuseLinks) await assertUnlinkedPath(path.join(directory, file), refuseLinks.home);
    await assertHasContent(directory, file);
  }
}

async function assertHasContent(directory: string, file: string): Promise<void> {
  const stats = await stat(path.join(directory, file));
  if (!stats.isFile() || stats.size === 0) throw new Error(`运行时文件缺失：${file}`);
}
