import type { InstallOutcome } from '../../install-reports/install-outcome.ts';
import {
  createPackageRequest,
  type DownloadedPackage,
  isDownloadUrlExpired,
  type PackageRequest,
} from './package-download.ts';
import type { NamedItem } from './package-records.ts';

type Stage =
  | 'market_detail'
  | 'package_fetch'
  | 'download'
  | 'package_validation'
  | 'temporary_package_write';

/** Records the stages of one installation. */
export interface PackageDiagnostics {
  start(stage: Stage, details?: { attempt?: number }): void;
  end(stage: Stage, outcome: InstallOutcome, details?: { bytes?: number; error?: unknown }): void;
  retry(kind: 'download_url'): void;
  request(kind: 'package', source: 'enterprise'): void;
}

interface Deps {
  ensureItemDownloadUrl: (item: NamedItem) => Promise<NamedItem>;
  /** Returns null if there is no new address. */
  refreshItem: (item: NamedItem) => Promise<NamedItem | null>;
  downloadZip: (request: PackageRequest) => Promise<DownloadedPackage>;
  outcomeOf: (error: unknown) => InstallOutcome;
  onExpired: (item: NamedItem) => void;
}

/** Downloads plugins of an organisation's market. */
export class EnterprisePluginDownload {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Downloads the package, and once more with a new address if the first has expired. */
  async downloadPluginZipWithRefresh(
    item: NamedItem,
    tempDir: string,
    diagnostics?: PackageDiagnostics,
  ): Promise<{ item: NamedItem; download: DownloadedPackage }> {
    const { ensureItemDownloadUrl, refreshItem, onExpired } = this.#deps;
    const current = await this.#readDetail(1, diagnostics, () => ensureItemDownloadUrl(item));
    try {
      const download = await this.downloadPluginZip(current, tempDir, diagnostics);
      return { item: current, download };
    } catch (error) {
      if (!isDownloadUrlExpired(error)) throw error;
      diagnostics?.retry('download_url');
      onExpired(current);
      const fresh = await this.#readDetail(2, diagnostics, () => refreshItem(current));
      if (!fresh?.downloadUrl?.trim()) throw error;
      const download = await this.downloadPluginZip(fresh, tempDir, diagnostics, 2);
      return { item: fresh, download };
    }
  }

  async downloadPluginZip(
    item: NamedItem,
    tempDir: string,
    diagnostics?: PackageDiagnostics,
    attempt = 1,
  ): Promise<DownloadedPackage> {
    const fileName = `enterprise-plugin-${item.id.replaceAll(/[^\w.-]+/g, '-')}.zip`;
    const request = createPackageRequest(item, tempDir, fileName);
    diagnostics?.start('package_fetch', { attempt });
    diagnostics?.request('package', 'enterprise');
    try {
      const download = await this.#deps.downloadZip(request);
      diagnostics?.end('package_fetch', 'success', { bytes: download.fileSize });
      return download;
    } catch (error) {
      const outcome = this.#deps.outcomeOf(error);
      for (const stage of [
        'package_fetch',
        'download',
        'package_validation',
        'temporary_package_write',
      ] as const) {
        diagnostics?.end(stage, outcome, { error });
      }
      throw error;
    }
  }

  async #readDetail<Detail extends NamedItem | null>(
    attempt: number,
    diagnostics: PackageDiagnostics | undefined,
    read: () => Promise<Detail>,
  ): Promise<Detail> {
    diagnostics?.start('market_detail', { attempt });
    try {
      const item = await read();
      const isUsable = attempt === 1 || Boolean(item?.downloadUrl?.trim());
      diagnostics?.end('market_detail', isUsable ? 'success' : 'failure');
      return item;
    } catch (error) {
      diagnostics?.end('market_detail', this.#deps.outcomeOf(error), { error });
      throw error;
    }
  }
}
