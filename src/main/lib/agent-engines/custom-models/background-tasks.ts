import type { ServiceClient, ServiceRequest } from '#main/auth/api/service-client.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import {
  type BackgroundModel,
  backgroundTaskPaths,
  type BackgroundTaskStatus,
  backgroundTaskStatusSchema,
} from '#shared/background-tasks.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { removedModelsSetting } from './custom-model-store.ts';
import { ModelCatalogError } from '../models/model-catalog-error.ts';

interface Deps {
  service: ServiceClient;
  /** Returns the user's own model with its API key, or undefined if that cannot be read. */
  readModel: (key: string) => BackgroundModel | undefined;
  log: CategoryLogger;
}

/** Closing the last window waits for this. */
const statusTimeoutMs = 2000;

/** Tells what the local services do in the background, and which of the user's own models they may use for it. */
export class BackgroundTaskClient {
  readonly #deps: Deps;
  readonly #changed = new Emitter();

  /** Fires when tasks may use other models than before. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getStatus(): Promise<BackgroundTaskStatus> {
    const timeoutMs = statusTimeoutMs;
    return this.#call({ method: 'GET', path: backgroundTaskPaths.status, timeoutMs });
  }

  /** Hands the model over with its API key, or takes both back. */
  async setModel(key: string, isUsed: boolean): Promise<void> {
    const path = `${backgroundTaskPaths.models}/${encodeURIComponent(key)}`;
    if (isUsed) {
      const model = this.#deps.readModel(key);
      if (!model) throw new ModelCatalogError('model_route_missing', key);
      await this.#call({ method: 'PUT', path, json: model });
    } else await this.#call({ method: 'DELETE', path });
    this.#changed.emit();
  }

  /**
   * Takes back the models that the user has removed from this computer, and tries again at the next call if that fails.
   * Returns which of this computer's models tasks may use, or null where no tasks can run.
   */
  async listModels(ownKeys: readonly string[]): Promise<string[] | null> {
    try {
      const { reason, modelKeys } = await this.getStatus();
      // The list also has the models of the user's other computers.
      const removed = getSetting(removedModelsSetting);
      for (const key of removed) if (modelKeys.includes(key)) await this.setModel(key, false);
      if (removed.length > 0) {
        updateSetting(removedModelsSetting, (keys) => keys.filter((key) => !removed.includes(key)));
      }
      return reason === 'no-sandbox' ? null : modelKeys.filter((key) => ownKeys.includes(key));
    } catch (error) {
      this.#deps.log.warn('Failed to read the models of background tasks', {
        error: errorMessage(error),
      });
      return null;
    }
  }

  /** Stops the user's running tasks. */
  async stopAll(): Promise<void> {
    await this.#call({ method: 'POST', path: backgroundTaskPaths.stop, timeoutMs: 15_000 });
  }

  #call(request: ServiceRequest): Promise<BackgroundTaskStatus> {
    return this.#deps.service.call(request, backgroundTaskStatusSchema);
  }
}
