// Starts a sandboxed command in the directory and is killed at once, while the sandbox still starts.
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { VzxLinuxBackend } from '../linux/linux-backend.ts';

const [, , directory = '', command = ''] = process.argv;
void new VzxLinuxBackend().runBash({
  subChatId: 'sub-chat',
  executionId: 'execution',
  environment: 'vzx',
  agentCommand: command,
  command,
  cwd: directory,
  workspace: directory,
  stateDirectory: directory,
  signal: new AbortController().signal,
  onOutput() {},
  watchdog: new OrphanWatchdog(),
  policy: {
    strictReadControl: false,
    readwritePaths: [directory],
    readonlyPaths: [],
    deniedPaths: [],
    sensitivePaths: [],
    homeDirectory: directory,
  },
});
process.kill(process.pid, 'SIGKILL');
