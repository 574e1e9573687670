import { randomUUID } from 'node:crypto';
import { openInstallDiagnostics } from '../../install-reports/install-diagnostics.ts';
import {
  type InstallOutcome,
  pluginInstallErrorOutcome,
} from '../../install-reports/install-outcome.ts';
import { observeKitAcquisition } from '../../install-reports/kit-acquisition.ts';
import type { PackageDiagnostics } from './plugin-download.ts';

interface ObservedInstall {
  pluginId: string;
  operationKind: 'install' | 'update';
  operationId?: string;
  /** The screen from which the user has started it. */
  entry?: string;
}

/** Reports the course of plugin installations. */
export interface ObserveInstall {
  run<Result>(
    operation: ObservedInstall,
    install: (diagnostics?: PackageDiagnostics) => Promise<Result>,
  ): Promise<Result>;
  outcomeOf(error: unknown): Exclude<InstallOutcome, 'success'>;
}

/** Records the stages of each installation, and reports the result once. */
export const observePluginInstall: ObserveInstall = {
  run: ({ pluginId, operationKind, operationId = randomUUID(), entry = 'kits_page' }, install) =>
    observeKitAcquisition(
      operationKind,
      'enterprise_market',
      { origin: 'installed', id: `kit:enterprise:${pluginId}` },
      async () => {
        const diagnostics = openInstallDiagnostics({
          operationId,
          pluginId,
          source: 'enterprise',
          process: 'main',
          entry,
          action: operationKind,
        });
        try {
          const result = await install(diagnostics);
          diagnostics.finish();
          return result;
        } catch (error) {
          diagnostics.finish(error);
          throw error;
        }
      },
    ),
  outcomeOf: pluginInstallErrorOutcome,
};
