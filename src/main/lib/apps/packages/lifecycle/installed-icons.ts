import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { resolveTrustedBundle } from '../package-files.ts';
import type { InstallationRecord } from '../store/installation-record.ts';

const maxIconBytes = 256 * 1024;

interface KnownIcon {
  readonly key: string;
  readonly url: string | undefined;
}

/** Holds the icons of installed applications as data addresses. An icon that cannot be shown is left out. */
export class InstalledIconCache {
  #icons = new Map<string, KnownIcon>();

  async prepare(records: readonly InstallationRecord[]): Promise<void> {
    const icons = new Map<string, KnownIcon>();
    for (const { appId, operationId, packageRoot, manifest } of records) {
      const key = JSON.stringify([operationId, packageRoot, manifest.icon]);
      const known = this.#icons.get(appId);
      const url = known?.key === key ? known.url : await readIcon(packageRoot, manifest.icon);
      icons.set(appId, { key, url });
    }
    this.#icons = icons;
  }

  get(appId: string): string | undefined {
    return this.#icons.get(appId)?.url;
  }
}

async function readIcon(packageRoot: string, icon: string | undefined) {
  const type = icon === undefined ? undefined : lookupMimeType(icon);
  if (icon === undefined || !type?.startsWith('image/')) return undefined;
  try {
    const file = await resolveTrustedBundle(packageRoot, icon, 'icon');
    return `data:${type};base64,${(await readBoundedFile(file, maxIconBytes)).toString('base64')}`;
  } catch {
    return undefined;
  }
}
