import type { CliInstanceInput, CliServerConfig } from '../../connector-service/cli/cli-config.ts';
import type { CliBundle } from './bundle-store.ts';

/** Runs the command-line tools of connectors. The managed command-line runtime registers itself. */
export interface ManagedCliRuntime {
  /** Returns undefined if the connector has no command-line tool. */
  buildInstanceConfig(input: CliInstanceInput): CliServerConfig | undefined;
  /** Completes the tool's program and gives agents its skills. `assertCurrent` must pass after every wait. */
  publish(config: CliServerConfig, bundle: CliBundle, assertCurrent: () => void): Promise<void>;
  /** Revokes every permission to reach the connector's server. */
  closeServerLeases(serverName: string): void;
  /** Ends the tool's running calls. */
  cancelCliStreamingSpools(serverName: string): Promise<void>;
  removeSkillProjection(serverName: string): Promise<void>;
  /** The installation of common command-line tools, which belong to no connector. */
  readonly installation: CommonCliInstallation;
}

export interface CommonCliInstallation {
  /** Captures the identity of a lifecycle. `assertIdentity` throws once it has changed. */
  captureLifecycle(kind: 'local-import', context: unknown): { assertIdentity(): void };
  importPackage(filePath: string, context: unknown): Promise<unknown>;
}
