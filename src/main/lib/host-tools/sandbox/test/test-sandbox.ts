import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { HostToolCall } from '../../registry/host-tool-call.ts';
import { launchVzxBash } from '../../shell/service/launch-bash.ts';
import { SandboxService } from '../../shell/sandbox-service.ts';
import { ShellExecutionService } from '../../shell/service/shell-execution-service.ts';
import type { ShellExecutionRequest } from '../../shell/shell-execution.ts';
import { VzxAccessBroker } from '../access/access-broker.ts';
import { VzxDirectoryAccessStore } from '../access/directory-access-store.ts';
import type { AccessGrant } from '../access/grant-store.ts';
import { createRequestAccessTool } from '../access/request-access-tool.ts';
import type { AskUser, SandboxQuestion } from '../ask-user.ts';
import { buildSandboxPolicy } from '../build-policy.ts';
import { VzxLinuxBackend } from '../linux/linux-backend.ts';
import type { NetworkPolicyDocument } from '../network/network-policy.ts';
import { createConnectionOpener } from '../network/outbound.ts';
import type { OpenConnection } from '#platform/sandbox-network/open-connection.ts';
import { SandboxNetwork } from '../network/sandbox-network.ts';
import type { SandboxBackend } from '../../shell/sandbox-backend.ts';
import { CommandJournal } from '../repositories/command-journal.ts';
import { SandboxLauncher } from '../sandbox-launcher.ts';
import { ToolConfinement } from '../tool-confinement.ts';

export const subChatId = 'sub-chat';

interface Settings {
  mode: PermissionMode;
  strictReadControl: boolean;
  workspace: string;
  readableRoots: string[];
  /** The user's answers, in order. A question without one is refused. */
  answers: Partial<SettledInteraction>[];
  isForGuest: boolean;
  networkPolicy?: NetworkPolicyDocument;
  open: OpenConnection;
}

/** Wires up the real sandbox for a user whose home, keys and documents lie in `root`. */
export function createTestSandbox(root: string, backend: SandboxBackend = new VzxLinuxBackend()) {
  const home = path.join(root, 'home');
  const workspace = path.join(home, '.app/workspace/task');
  const files = {
    '.ssh/id_ed25519': 'SECRET key',
    '.netrc': 'SECRET password',
    '.app/main.db': 'SECRET data',
    '.app/workspace/task/.git/config': '[core]',
    'Documents/letter.txt': 'Dear all',
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    writeFileSync(path.join(home, name), text);
  }
  const settings: Settings = {
    mode: 'request_approval',
    strictReadControl: false,
    workspace,
    readableRoots: [],
    answers: [],
    isForGuest: false,
    open: createConnectionOpener({ findUpstreamProxy: async () => undefined }),
  };
  const questions: SandboxQuestion[] = [];
  const ask: AskUser = async (question) => {
    questions.push(question);
    return { approved: false, settlementReason: 'resolved', ...settings.answers.shift() };
  };
  const t = createTranslator('en');
  const broker = new VzxAccessBroker({ ask, clearHostShellGrants: () => {}, t, log });
  const store = new VzxDirectoryAccessStore({ broker, environments: { get: () => 'vzx' } });
  const managed = new AbortController();
  const network = new SandboxNetwork({
    getManagedSignal: () => managed.signal,
    getDebugPolicy: () => settings.networkPolicy,
    hasFullAccess: () => settings.mode === 'full_access',
    isForGuest: () => settings.isForGuest,
    open: (destination, signal) => settings.open(destination, signal),
    captureAsk: () => ask,
    t,
  });
  const buildPolicy = (_subChatId: string, folder: string, grants: AccessGrant[]) =>
    buildSandboxPolicy({
      platform: 'linux',
      homeDirectory: home,
      strictReadControl: settings.strictReadControl,
      writableRoots: [folder],
      readableRoots: settings.readableRoots,
      applicationData: [path.join(home, '.app'), path.join(home, 'Documents/data/app')],
      grants,
    });
  const getPolicy = (id: string, folder: string) =>
    buildPolicy(id, folder, broker.listSessionGrants(id));
  const launcher = new SandboxLauncher({
    platform: 'linux',
    buildPolicy,
    broker,
    store,
    network,
    hostPrograms: { run: (request, launch) => launch(request) },
    journal: new CommandJournal(path.join(root, 'commands')),
  });
  const service = new SandboxService();
  service.register(backend);
  const shell = new ShellExecutionService({
    launch: (request) => launchVzxBash(request, service, launcher),
    temporaryDirectory: () => root,
    environment: () => ({ HOME: home, PATH: '/usr/local/bin:/usr/bin:/bin' }),
    log,
  });
  const tool = createRequestAccessTool({ broker, store, getPolicy, getModeState: () => settings });
  const { signal } = new AbortController();
  return {
    home,
    workspace,
    settings,
    questions,
    broker,
    managed,
    network,
    launcher,
    shell,
    getPolicy,
    tools: new ToolConfinement({ getPolicy, broker, store, network, t }),
    /** Runs a command and returns its exit code and what the agent reads. */
    run: async (command: string, more: Partial<ShellExecutionRequest> = {}) => {
      let output = '';
      const onOutput = (text: string): void => void (output += text);
      const request = { command, cwd: settings.workspace, signal, onOutput };
      const { exitCode } = await shell.executeTracked(subChatId, {
        ...request,
        environment: 'vzx',
        ...more,
      });
      return { exitCode, output };
    },
    requestAccess: async (input: Record<string, unknown>): Promise<string> => {
      const { approvals } = DEFAULT_TURN_POLICY;
      const ids = { subChatId, callId: 'call', turnId: 'turn' };
      const call = { ...ids, cwd: settings.workspace, signal, approvals };
      return JSON.stringify(
        await tool.run({ justification: 'May I?', ...input }, call as HostToolCall),
      );
    },
  };
}
