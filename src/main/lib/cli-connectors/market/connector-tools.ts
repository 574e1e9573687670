import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import {
  type CliServerConfig,
  type CliUsageMetadata,
  getCliUsageMetadata,
} from '#main/lib/mcp/connector-service/cli/cli-config.ts';
import { type CliBundle, resolveInBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import type {
  CommonCliInstallation,
  ManagedCliRuntime,
} from '#main/lib/mcp/markets/managed-cli/cli-runtime.ts';
import type {
  ManagedCliConnectors,
  ReadyCli,
} from '#main/lib/mcp/markets/managed-cli/managed-cli-connectors.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { NpmPackages } from '../packages/npm-packages.ts';
import { withPackagePrograms } from '../packages/package-service.ts';
import { type CliRun, runCli } from '../road/run-cli.ts';
import type { CliInvocation } from '../road/transports.ts';
import { buildToolConfig } from './tool-config.ts';
import type { ToolSkills } from '../service-tools/tool-skills.ts';

interface Deps {
  connectors: () => Pick<ManagedCliConnectors, 'listReady' | 'prepareMissing'>;
  packages: Pick<NpmPackages, 'install'>;
  skills: Pick<ToolSkills, 'installBundle' | 'removeBundle' | 'listNames'>;
  /** Lets a tool reach the server of its connector during one run. */
  leases: {
    open: (
      config: CliServerConfig,
      call: HostToolCall,
    ) => Promise<{ env: Record<string, string>; close: () => void }>;
    closeAll: (serverName: string) => void;
  };
  installation: () => CommonCliInstallation;
}

interface Run {
  serverName: string;
  stop: AbortController;
  ended: Promise<unknown>;
}

/**
 * After a start, the first command of an agent can come before the tools are ready. An installation can take minutes,
 * and later commands do not wait for it again.
 */
const preparationWaitMs = 5000;

/** Runs the command-line tools of connectors that users have installed from a market. */
export class ConnectorTools implements ManagedCliRuntime {
  readonly #deps: Deps;
  readonly #runs = new Set<Run>();
  /** The waits for preparations that have not ended, by identity. */
  readonly #waits = new Map<string, Promise<void>>();

  readonly buildInstanceConfig = buildToolConfig;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get installation(): CommonCliInstallation {
    return this.#deps.installation();
  }

  async publish(
    { serverName }: CliServerConfig,
    bundle: CliBundle,
    assertCurrent: () => void,
  ): Promise<void> {
    const { packages, skills } = this.#deps;
    await packages.install(bundle);
    assertCurrent();
    await skills.installBundle(serverName, bundle, assertCurrent);
  }

  closeServerLeases(serverName: string): void {
    this.#deps.leases.closeAll(serverName);
  }

  async cancelCliStreamingSpools(serverName: string): Promise<void> {
    const runs = Array.from(this.#runs).filter((run) => run.serverName === serverName);
    for (const { stop } of runs) stop.abort();
    await Promise.allSettled(runs.map(({ ended }) => ended));
  }

  removeSkillProjection(serverName: string): Promise<void> {
    return this.#deps.skills.removeBundle(serverName);
  }

  /** Returns what the current identity can type. */
  async listCommands(): Promise<string[]> {
    const connectors = this.#deps.connectors();
    const { identityKey } = requireChatIdentityScope();
    const preparation = connectors.prepareMissing();
    let wait = this.#waits.get(identityKey);
    if (!wait) {
      wait = waitAtMost(preparationWaitMs, preparation);
      this.#waits.set(identityKey, wait);
      const forget = () => this.#waits.delete(identityKey);
      preparation.then(forget, forget);
    }
    await Promise.race([preparation, wait]);
    return Array.from(new Set(connectors.listReady().flatMap(commandsOf)));
  }

  /** Returns how usage reports name the connector of a command, or undefined if the command has another owner. */
  describeUse(command: string): CliUsageMetadata | undefined {
    const tool = this.#find(command);
    return tool && getCliUsageMetadata(tool.config);
  }

  async run({ signal, ...invocation }: CliInvocation): Promise<CliRun> {
    const tool = this.#find(invocation.command);
    if (!tool) throw new Error('The connector of this command was switched off.');
    const stop = new AbortController();
    const ended = this.#start(tool, {
      ...invocation,
      signal: AbortSignal.any([signal, stop.signal]),
    });
    const run = { serverName: tool.config.serverName, stop, ended };
    this.#runs.add(run);
    try {
      return await ended;
    } finally {
      this.#runs.delete(run);
    }
  }

  #find(command: string): ReadyCli | undefined {
    const ready = this.#deps.connectors().listReady();
    return ready.find((tool) => commandsOf(tool).includes(command));
  }

  async #start(
    { config, root, manifest }: ReadyCli,
    { command, args, env, call, ...options }: CliInvocation,
  ): Promise<CliRun> {
    const { script, executable } = manifest.runtime;
    const [program, ...first] = script
      ? [process.execPath, resolveInBundle(root, script)]
      : [resolveInBundle(root, executable ?? command)];
    const lease = await this.#deps.leases.open(config, call);
    try {
      return await runCli(program!, [...first, ...args], {
        ...options,
        env: { ...withPackagePrograms(root, env), ...lease.env },
      });
    } finally {
      lease.close();
    }
  }
}

function commandsOf({ config, manifest }: ReadyCli): string[] {
  return [manifest.runtime.logicalCommand, config.command];
}
