import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { existsSync, readdirSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import { isolationArguments, systemBubblewrap } from '#platform/confined-worker/confined-worker.ts';
import { officeSkills } from '#shared/office-skills.ts';
import { withManagedProxyEnvironment } from '#platform/sandbox-network/proxy-environment.ts';

const proxyPort = 3128;
const proxySocket = '/run/proxy';

/** The address of the proxy itself, which answers requests for models and connectors. */
export const proxyOrigin = `http://127.0.0.1:${proxyPort}`;
/** Node.js as the agent sees it. */
export const agentNode = '/program/node';

/** Holds an extension with the built-in skills for documents. */
export const builtinExtensions = '/program/extensions';

/** The folders of a task on this computer. The agent sees them in `/workspace/<task id>`. */
export interface TaskFolders {
  /** Is not visible to the agent, apart from the folders in it. */
  root: string;
  /** Holds the files of the task. */
  work: string;
  /** Holds the agent's transcripts, without which the task cannot go on. */
  home: string;
  /** The home folder of the agent's commands, which may clean it up. */
  commandHome: string;
  /** Holds the agent's settings, which it cannot change. */
  setup: string;
  /** Holds the files of the space that the session belongs to, which the agent can only read. Others have none. */
  space: string;
}

export function foldersOf(tasksFolder: string, taskId: string): TaskFolders {
  const root = path.join(tasksFolder, taskId);
  const folder = (name: string): string => path.join(root, name);
  return {
    root,
    work: folder('work'),
    home: folder('home'),
    commandHome: folder('user'),
    setup: folder('setup'),
    space: folder('space'),
  };
}

/** Returns a path below a task's root folder as its agent sees it. */
export function toVisiblePath({ root }: TaskFolders, file: string): string {
  return path.posix.join('/workspace', path.basename(root), path.relative(root, file));
}

interface SandboxOptions {
  folders: TaskFolders;
  /** Holds the built agent program. Its packages are two folders above. */
  agentFolder: string;
  /** The Unix socket of the proxy, the agent's only way out. It may be deleted once the agent has answered. */
  socketPath: string;
  variables: Record<string, string>;
}

/**
 * Starts the agent program where it sees the system's programs, its task's folders and nothing else. All its processes
 * end with it, and it ends with this process: through Bubblewrap, and because its standard input closes.
 */
export function startSandboxedAgent({
  folders,
  agentFolder,
  socketPath,
  variables,
}: SandboxOptions): ChildProcessWithoutNullStreams {
  const environment = withManagedProxyEnvironment(
    {
      // The scripts of skills need a current Node.js.
      PATH: `${path.posix.dirname(agentNode)}:/usr/local/bin:/usr/bin:/bin`,
      LANG: 'C.UTF-8',
      TZ: Intl.DateTimeFormat().resolvedOptions().timeZone,
      HOME: toVisiblePath(folders, folders.commandHome),
      ...variables,
    },
    { port: proxyPort },
  );
  const links = readdirSync('/', { withFileTypes: true }).filter((entry) => entry.isSymbolicLink());
  const program = '/program/dist/nuvik-code';
  const bind = (source: string, target: string): string[] => ['--ro-bind', source, target];
  const packages = realpathSync(path.join(agentFolder, '../../node_modules'));
  const skills = path.join(agentFolder, '../skills');
  const options = [
    ...isolationArguments,
    ...bind('/usr', '/usr'),
    ...bind('/etc', '/etc'),
    ...listPrivateFiles('/etc').flatMap(({ file, isDirectory }) =>
      isDirectory ? ['--perms', '0000', '--tmpfs', file] : bind('/dev/null', file),
    ),
    ...links.flatMap(({ name }) => ['--symlink', readlinkSync(`/${name}`), `/${name}`]),
    '--proc',
    '/proc',
    '--dev',
    '/dev',
    '--tmpfs',
    '/tmp',
    // Root could otherwise change the host's kernel settings.
    ...bind('/proc/sys', '/proc/sys'),
    ...bind(realpathSync(process.execPath), agentNode),
    ...bind(realpathSync(agentFolder), program),
    ...bind(realpathSync(path.join(agentFolder, '../readers')), '/program/dist/readers'),
    ...bind(packages, '/program/node_modules'),
    ...officeSkills.flatMap((name) =>
      bind(realpathSync(path.join(skills, name)), `${builtinExtensions}/documents/skills/${name}`),
    ),
    ...bind(socketPath, proxySocket),
    ...[folders.setup, folders.space]
      .filter((folder) => existsSync(folder))
      .flatMap((folder) => bind(folder, toVisiblePath(folders, folder))),
    ...[folders.home, folders.commandHome, folders.work].flatMap((folder) => [
      '--bind',
      folder,
      toVisiblePath(folders, folder),
    ]),
    '--remount-ro',
    '/',
    '--chdir',
    toVisiblePath(folders, folders.work),
    ...Object.entries(environment).flatMap(([name, value]) => ['--setenv', name, value]),
  ];
  const launcher = [`${program}/sandboxed-agent.js`, proxySocket, `${proxyPort}`];
  return spawn(
    systemBubblewrap,
    [...options, '--', agentNode, ...launcher, `${program}/main.js`],
    // A process group of its own keeps Ctrl+C in a terminal from ending the agent.
    { cwd: '/', env: {}, detached: true, stdio: 'pipe' },
  );
}

/** Returns what only some users may read. As root or through a group, the agent could read it too. */
function listPrivateFiles(folder: string): { file: string; isDirectory: boolean }[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const file = path.join(folder, entry.name);
    const isDirectory = entry.isDirectory();
    if (!isDirectory && !entry.isFile()) return [];
    const needed = isDirectory ? 0o5 : 0o4;
    const mode = statSync(file, { throwIfNoEntry: false })?.mode ?? needed;
    if ((mode & needed) !== needed) return [{ file, isDirectory }];
    return isDirectory ? listPrivateFiles(file) : [];
  });
}
