import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketplaceApiClient } from '../market/marketplace-api-client.ts';
import type { PremiumMarket } from '../market/premium-market.ts';
import type { NamedItem } from './package-records.ts';

interface Deps {
  api: Pick<MarketplaceApiClient, 'post'>;
  premium: () => PremiumMarket | undefined;
  log: CategoryLogger;
}

/** Lets the organisation's market count installations. */
export class DownloadStatsReporter {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reports in the background. A lost report is only logged. */
  report(kind: 'skills' | 'plugins', item: NamedItem): void {
    this.#send(kind, item).catch((error: unknown) => {
      const fields = { kind, itemId: item.id, error: errorMessage(error) };
      this.#deps.log.warn('Failed to report an enterprise download', fields);
    });
  }

  async #send(kind: 'skills' | 'plugins', { id, version }: NamedItem): Promise<void> {
    const { api, premium } = this.#deps;
    const market = premium();
    if (market) {
      const extensionType = kind === 'skills' ? 'skill' : 'plugin';
      await market.reportInstall({
        channel: 'enterprise',
        extensionType,
        extensionId: id,
        version,
      });
      return;
    }
    const path = `/api/v1/organizations/current/${kind}/${encodeURIComponent(id)}/downloads`;
    await api.post(path, { version });
  }
}
