import path from 'node:path';
import type { Dialogs } from '#platform/shell/api.ts';
import { MarketError } from '../definitions/market-error.ts';
import type { CommonCliInstallation } from './cli-runtime.ts';

interface Deps {
  dialogs: () => Pick<Dialogs, 'open'>;
  installation: () => CommonCliInstallation;
}

/** Imports a command-line tool from a ZIP file on this computer. */
export class CommonCliLocalImportService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Lets the user choose a file. Returns undefined if they cancel. */
  async selectPackage(context: unknown): Promise<{ filePath: string; name: string } | undefined> {
    const { dialogs, installation } = this.#deps;
    const lifecycle = installation().captureLifecycle('local-import', context);
    const filters = [{ name: 'ZIP', extensions: ['zip'] }];
    const [filePath] = await dialogs().open(null, { kind: 'file', filters });
    lifecycle.assertIdentity();
    return filePath === undefined ? undefined : { filePath, name: path.basename(filePath) };
  }

  async importPackage(filePath: string, context: unknown): Promise<unknown> {
    if (!path.isAbsolute(filePath) || path.extname(filePath).toLowerCase() !== '.zip') {
      throw new MarketError('CLI_PACKAGE_INVALID', { message: 'Invalid CLI ZIP file' });
    }
    return this.#deps.installation().importPackage(filePath, context);
  }
}
