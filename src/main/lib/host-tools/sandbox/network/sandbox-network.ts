import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { connect, type Socket } from 'node:net';
import path from 'node:path';
import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { type ShellRequest, waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { normalizeHost } from '#platform/sandbox-network/local-addresses.ts';
import { type HostVerdict, NetworkProxy } from '#platform/sandbox-network/network-proxy.ts';
import type { OpenConnection } from '#platform/sandbox-network/open-connection.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { relayHost } from '../../registry/relay-protocol.ts';
import type { LaunchResult } from '../../shell/shell-execution.ts';
import type { AskUser } from '../ask-user.ts';
import {
  createUniformPolicy,
  formatVzxNetworkPolicyDenial,
  judgeHost,
  type NetworkAction,
  type NetworkPolicyDocument,
} from './network-policy.ts';
import type { ManagedNetwork } from '../../shell/sandbox-backend.ts';

interface Deps {
  /** Returns a signal while the conversation's network is managed. It aborts when the terms change. */
  getManagedSignal: (subChatId: string) => AbortSignal | undefined;
  getDebugPolicy: () => NetworkPolicyDocument | undefined;
  hasFullAccess: (subChatId: string) => boolean;
  /** Returns whether a guest has asked for the conversation's latest turn. */
  isForGuest: (subChatId: string) => boolean;
  open: OpenConnection;
  /** Returns a function that asks on behalf of the conversation's current turn, even after its end. */
  captureAsk: (subChatId: string) => AskUser;
  t: Translator;
}

interface NetworkRun extends Pick<ShellRequest, 'suspendTimeLimit'> {
  /** The loopback port that the command may reach under the reserved name. */
  relayPort?: number;
  /** The id of the conversation. */
  sessionId: string;
  executionId: string;
  command: string;
  cwd: string;
  signal: AbortSignal;
}

interface RunOptions {
  /** A sandbox with a network of its own needs the proxy even where no policy applies. */
  hasOwnNetwork?: boolean;
}

/** Applies the domain policy to commands and web requests, and remembers the hosts that the user has approved. */
export class SandboxNetwork {
  readonly #deps: Deps;
  /** By conversation. What was approved for one command is stored with this command. */
  readonly #approvedHosts = new ConversationMap<Set<string>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isManaged(subChatId: string): boolean {
    return this.#deps.getManagedSignal(subChatId) !== undefined;
  }

  /** Runs `work` with a proxy of its own, if it needs one, and adds the refused hosts to its result. */
  async runWithVzxNetwork(
    run: NetworkRun,
    { hasOwnNetwork = false }: RunOptions,
    work: (network: {
      managedNetwork?: ManagedNetwork;
      signal: AbortSignal;
    }) => Promise<LaunchResult>,
  ): Promise<LaunchResult> {
    const managed = this.#deps.getManagedSignal(run.sessionId);
    const { relayPort } = run;
    // A guest may approve websites, but what the user's local network shows is not theirs.
    const mustBePublic = this.#deps.isForGuest(run.sessionId);
    const needsProxy = managed || hasOwnNetwork || relayPort !== undefined || mustBePublic;
    if (!needsProxy) return work({ signal: run.signal });
    const signal = managed ? AbortSignal.any([run.signal, managed]) : run.signal;
    signal.throwIfAborted();
    const ask = this.#deps.captureAsk(run.sessionId);
    const proxy = new NetworkProxy({
      open: (destination, closed) =>
        destination.host === relayHost && relayPort !== undefined
          ? openRelay(relayPort, closed)
          : this.#deps.open({ ...destination, mustBePublic }, closed),
      decide: async (host, closed) => {
        if (host !== relayHost) return this.#decide(run, ask, host, closed);
        return relayPort === undefined ? 'blocked' : 'allowed';
      },
      explainRefusal: (host) => formatVzxNetworkPolicyDenial([host]).split('\n', 1)[0]!,
    });
    const directory = hasOwnNetwork ? await createTemporaryDirectory('vzx-') : undefined;
    try {
      const managedNetwork = await proxy.listen(directory && path.join(directory, 'proxy'));
      return {
        ...(await work({ managedNetwork, signal })),
        ...(signal.aborted && { aborted: true }),
        blockedNetworkTargets: [...proxy.blockedTargets],
        userDeniedNetworkTargets: [...proxy.declinedTargets],
      };
    } finally {
      proxy.close();
      this.#endApproval(run);
      if (directory) await rm(directory, { recursive: true, force: true });
    }
  }

  /** Returns what the policy, the mode and earlier approvals say about the host. */
  judge(subChatId: string, host: string): NetworkAction {
    if (!this.isManaged(subChatId)) return 'allow';
    const action = judgeHost(this.#deps.getDebugPolicy() ?? createUniformPolicy('ask'), host);
    const isGranted = this.#deps.hasFullAccess(subChatId) || this.isApproved(subChatId, host);
    return action === 'ask' && isGranted ? 'allow' : action;
  }

  isApproved(subChatId: string, host: string, command?: string): boolean {
    return this.#approvedHosts.get(subChatId)?.has(keyOf(host, command)) ?? false;
  }

  /** Opens the host to all commands of the conversation, or only to the given one. */
  approve(subChatId: string, host: string, command?: string): void {
    const hosts = this.#approvedHosts.get(subChatId) ?? new Set();
    this.#approvedHosts.set(subChatId, hosts.add(keyOf(host, command)));
  }

  /** What was approved for a command holds for one run. */
  #endApproval({ sessionId, command }: NetworkRun): void {
    const hosts = this.#approvedHosts.get(sessionId);
    for (const key of hosts ?? []) if (key.endsWith(`\n${command}`)) hosts?.delete(key);
  }

  clearSession(subChatId: string): void {
    this.#approvedHosts.delete(subChatId);
  }

  async #decide(
    run: NetworkRun,
    ask: AskUser,
    host: string,
    signal: AbortSignal,
  ): Promise<HostVerdict> {
    const { sessionId: subChatId, command } = run;
    const action = this.judge(subChatId, host);
    if (action !== 'ask') return action === 'allow' ? 'allowed' : 'blocked';
    if (this.isApproved(subChatId, host, command)) return 'allowed';
    const { t } = this.#deps;
    const description = {
      title: t('sandbox.network.title', { host }),
      summary: t('sandbox.network.summary'),
      subject: command,
      taskCoverage: t('sandbox.network.coverage', { host }),
    };
    const question = { subChatId, toolName: 'SandboxNetworkAccess', input: { host }, description };
    const { approved, scope, settlementReason } = await waitUntimed(run, () =>
      ask(question, signal),
    );
    if (!approved) return settlementReason === 'resolved' ? 'declined' : 'blocked';
    if (scope === 'task') this.approve(subChatId, host);
    return 'allowed';
  }
}

/** The command chooses no port, so it cannot reach another server of this computer. */
async function openRelay(port: number, signal: AbortSignal): Promise<Socket> {
  const socket = connect({ port, host: '127.0.0.1', signal });
  await once(socket, 'connect');
  return socket;
}

/** No host has a line break. */
function keyOf(host: string, command?: string): string {
  const name = normalizeHost(host);
  return command === undefined ? name : `${name}\n${command}`;
}
