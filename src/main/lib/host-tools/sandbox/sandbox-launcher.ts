import { isPathInside } from '#platform/system/path-inside.ts';
import {
  cannotRunExitCode,
  type LaunchRequest,
  type LaunchResult,
} from '../shell/shell-execution.ts';
import type { VzxAccessBroker } from './access/access-broker.ts';
import {
  takeLinuxExecutionAccess,
  type VzxDirectoryAccessStore,
} from './access/directory-access-store.ts';
import type { AccessGrant } from './access/grant-store.ts';
import { explainDenials } from './denials/explain-denials.ts';
import type { HostProgramRouting } from './host-programs/routing.ts';
import { formatVzxNetworkPolicyDenial } from './network/network-policy.ts';
import type { SandboxNetwork } from './network/sandbox-network.ts';
import type { CommandJournal } from './repositories/command-journal.ts';
import { disarmNewRepositories, protectRepositories } from './repositories/protect-repositories.ts';
import type { SandboxBackend } from '../shell/sandbox-backend.ts';
import type { SandboxPolicy } from '../shell/sandbox-policy.ts';

const inspectedOutputLength = 16_384;

interface Deps {
  platform: NodeJS.Platform;
  buildPolicy: (subChatId: string, workspace: string, grants: AccessGrant[]) => SandboxPolicy;
  broker: Pick<VzxAccessBroker, 'getApprovedWriteCapabilities'>;
  store: VzxDirectoryAccessStore;
  network: Pick<SandboxNetwork, 'runWithVzxNetwork'>;
  hostPrograms: Pick<HostProgramRouting, 'run'>;
  journal: Pick<CommandJournal, 'begin'>;
}

/** Gives a backend the policy and the network of one command, and explains the refusals that the command met. */
export class SandboxLauncher {
  readonly #deps: Deps;
  readonly #end = new AbortController();
  /** Maps each running command to its task's folder. */
  readonly #running = new Map<Promise<unknown>, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async launch(backend: SandboxBackend, request: LaunchRequest): Promise<LaunchResult> {
    const signal = AbortSignal.any([request.signal, this.#end.signal]);
    const launched = this.#launch(backend, { ...request, signal });
    this.#running.set(launched, request.workspace);
    return launched.finally(() => this.#running.delete(launched));
  }

  /** Returns whether a running command can change files of a task's folder, which can lie in that of another one. */
  canChange(folder: string): boolean {
    return Array.from(this.#running.values()).some(
      (other) => isPathInside(other, folder) || isPathInside(folder, other),
    );
  }

  /** Ends all commands, and waits until the repositories that they have created are disarmed. */
  async close(): Promise<void> {
    this.#end.abort();
    await Promise.allSettled(this.#running.keys());
  }

  async #launch(backend: SandboxBackend, request: LaunchRequest): Promise<LaunchResult> {
    const { platform, buildPolicy, broker, store, network, hostPrograms, journal } = this.#deps;
    const { subChatId, workspace, cwd } = request;
    const access = takeLinuxExecutionAccess(request, store);
    const grants = [...access.grants, ...broker.getApprovedWriteCapabilities(subChatId)];
    const { policy, known } = await protectRepositories(buildPolicy(subChatId, workspace, grants));
    const endRecord = await journal.begin(policy, known);
    let output = '';
    const onOutput: LaunchRequest['onOutput'] = (text, stream) => {
      output = (output + text).slice(-inspectedOutputLength);
      request.onOutput(text, stream);
    };
    let disarmed: string[] = [];
    const result = await network
      .runWithVzxNetwork(
        { ...request, command: request.agentCommand, sessionId: subChatId },
        { hasOwnNetwork: platform === 'linux' },
        async (run) => {
          if (access.isStillAuthorized()) {
            const confined = { ...request, ...run, policy, onOutput };
            return hostPrograms.run(confined, (routed) => backend.runBash(routed));
          }
          onOutput('An approved path has changed, so nothing was run. Ask for it again.', 'stderr');
          return { exitCode: cannotRunExitCode };
        },
      )
      .finally(async () => {
        disarmed = await disarmNewRepositories(policy, known);
        await endRecord();
      });
    if (request.signal.aborted) return result;
    const explanations = [
      ...disarmed,
      ...explainDenials({ command: request.agentCommand, cwd, output, policy }),
      ...explainNetwork(result),
    ];
    if (explanations.length > 0) request.onOutput(`\n${explanations.join('\n')}\n`, 'stderr');
    return result;
  }
}

function explainNetwork(result: LaunchResult): string[] {
  const { aborted, blockedNetworkTargets: blocked = [], userDeniedNetworkTargets } = result;
  if (aborted) return ['[Sandbox] The command was stopped because the network rules have changed.'];
  return blocked.length > 0
    ? [formatVzxNetworkPolicyDenial(blocked, userDeniedNetworkTargets)]
    : [];
}
