import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CloudAccess } from './artifact-client.ts';

/** Asks the service for a new user's sample artifacts. Concurrent callers of one scope share a request. */
export class ArtifactPresetService {
  readonly #deps: CloudAccess;
  readonly #running = new SingleFlight<string, { created: boolean }>();

  constructor(deps: CloudAccess) {
    this.#deps = deps;
  }

  async ensure(): Promise<{ created: boolean }> {
    const scope = this.#deps.capture();
    scope.assertCurrent();
    const result = await this.#running.run(scope.key, () =>
      this.#deps.client(scope).ensurePresets(),
    );
    scope.assertCurrent();
    return result;
  }
}
