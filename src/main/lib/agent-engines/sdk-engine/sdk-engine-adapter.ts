import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { isRecord } from '#shared/json.ts';
import type { EngineInteractionHandler } from '../events/engine-interaction.ts';
import {
  ENGINE_CAPABILITY_IDS,
  type EngineCapability,
  type EngineSessionConfig,
} from '../events/engine-session.ts';
import { resolveEngineManualCompactionCapability } from '../events/manual-compaction.ts';
import { EngineFailureError, isEngineFailureError } from '../failures/engine-failure-error.ts';
import { decodeZezeziziRuntimeFailure } from '../failures/sdk-failures.ts';
import { type AgentSdk, ZezeziziEngineSession } from './sdk-engine-session.ts';

/** The type of `EngineSessionConfig.hostExtension` for this engine. */
export interface SdkHostExtension extends Pick<QueryOptions, 'auth' | 'debugFile'> {
  options: Omit<QueryOptions, 'transport'>;
  transportProvider: QueryOptions['transport'];
}

type SdkSessionConfig = Pick<EngineSessionConfig, 'hostExtension'>;

/** Presents the agent SDK as an `EngineSession` in the calling process. */
export class ZezeziziEngineAdapter {
  readonly engineId = 'dovri-cli';
  readonly capabilities: readonly EngineCapability[] = [
    { id: ENGINE_CAPABILITY_IDS.addDirectories, support: 'native', source: 'adapter-static' },
    resolveEngineManualCompactionCapability(this.engineId),
  ];
  readonly #loadSdk: () => Promise<AgentSdk>;

  constructor(loadSdk = (): Promise<AgentSdk> => import('#platform/agent-sdk/query.ts')) {
    this.#loadSdk = loadSdk;
  }

  /** Resolves with a started session. Rejects with an `EngineFailureError`, and then leaves nothing running. */
  async createSession(
    config: SdkSessionConfig,
    interactionHandler: EngineInteractionHandler,
  ): Promise<ZezeziziEngineSession> {
    try {
      const hostExtension = this.validateHostExtension(config);
      const { capabilities } = this;
      const sdk = await this.#loadSdk();
      const session = new ZezeziziEngineSession({
        sdk,
        hostExtension,
        interactionHandler,
        capabilities,
      });
      await session.start();
      return session;
    } catch (error) {
      if (isEngineFailureError(error)) throw error;
      throw new EngineFailureError(decodeZezeziziRuntimeFailure(error, 'initialize'), error);
    }
  }

  validateHostExtension({ hostExtension }: SdkSessionConfig): SdkHostExtension {
    if (!isRecord(hostExtension)) {
      throw new Error(
        'dovri-cli adapter: EngineSessionConfig.hostExtension is required (missing SDK Options)',
      );
    }
    if (!isRecord(hostExtension.options)) {
      throw new Error('dovri-cli adapter: hostExtension.options is required (SDK Options body)');
    }
    if (!hostExtension.transportProvider) {
      throw new Error(
        'dovri-cli adapter: hostExtension.transportProvider is required (Worker/Process)',
      );
    }
    return hostExtension as unknown as SdkHostExtension;
  }
}
