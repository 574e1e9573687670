import type { Dispose } from '#shared/async/disposable.ts';
import { readFeatureFlag } from '#shared/feature-flags.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import type { InstalledWorkbench, OfferedWorkbench } from '#shared/workbenches/records.ts';
import { useRpc } from '../identity/page-context.ts';
import { useLocalized } from '../market/localized.ts';
import type { AppTargetBinding, AppTargetProvider, PrepareOptions } from './target-resolver.ts';
import { StagedInstallation, useWorkbenchConsent } from './workbench-download.ts';

export interface WorkbenchOperations {
  readonly listInstalled: () => Promise<readonly InstalledWorkbench[]>;
  /** Returns undefined if the market does not offer the workbench. Throws if the market cannot tell. */
  readonly queryMarket: (id: string) => Promise<OfferedWorkbench | undefined>;
  readonly enable: (id: string) => Promise<unknown>;
  readonly install: (item: OfferedWorkbench, options: PrepareOptions) => Promise<void>;
  /** Begins the download before the user has agreed. */
  readonly stage?: (item: OfferedWorkbench) => Dispose;
  readonly nameOf: (workbench: { name: string; nameZh?: string }) => string;
}

/** Finds workbenches among the installed ones and in the market. */
export function createWorkbenchTargetProvider(operations: WorkbenchOperations): AppTargetProvider {
  const { listInstalled, queryMarket, enable, install, stage, nameOf } = operations;
  const bind = (
    id: string,
    workbench: { name: string; nameZh?: string },
    preparation: AppTargetBinding['preparation'],
    prepare: (options: PrepareOptions) => Promise<unknown>,
  ): AppTargetBinding => ({
    providerType: 'workbench',
    appId: id,
    displayName: nameOf(workbench),
    preparation,
    async prepare(options = {}) {
      await prepare(options);
      return { workbenchId: id };
    },
  });
  return {
    type: 'workbench',
    async resolve(id) {
      const installed = (await listInstalled()).find(
        ({ manifest, source }) => manifest.id === id && source === 'discovered',
      );
      if (installed) {
        const { manifest, enabled } = installed;
        const preparation = enabled ? 'ready' : 'enable-required';
        const prepare = async (): Promise<unknown> => enabled || enable(id);
        return { type: 'matched', binding: bind(id, manifest, preparation, prepare) };
      }
      const item = await queryMarket(id);
      if (!item) return { type: 'not-found' };
      if (!item.installable) return { type: 'unavailable' };
      const binding = bind(id, item, 'install-required', (options) => install(item, options));
      return {
        type: 'matched',
        binding: {
          ...binding,
          confirmation: { type: 'workbench', payload: item },
          ...(stage && { stage: () => stage(item) }),
        },
      };
    },
  };
}

/** Returns the provider for the signed-in identity. It knows nothing where workbenches are not offered. */
export function useWorkbenchTargets(): AppTargetProvider {
  const { workbenches, settings } = useRpc();
  const localized = useLocalized();
  const installation = new StagedInstallation(workbenches, useWorkbenchConsent());
  const provider = createWorkbenchTargetProvider({
    listInstalled: () => workbenches.getAll.query({ waitForDiscovery: true }),
    async queryMarket(id) {
      const offers = await workbenches.queryMarket.query({ ids: [id] });
      if (offers.status !== 'fresh') throw new Error('The market cannot tell');
      return offers.workbenches.find((item) => item.id === id);
    },
    enable: (id) => workbenches.setEnabled.mutate({ vadavorId: id, enabled: true }),
    install: (item, { signal, onProgress }) =>
      installation.install(item, { signal, onProgress: ({ percent }) => onProgress?.(percent) }),
    stage: installation.begin,
    nameOf: ({ name, nameZh }) => localized(name, nameZh),
  });
  return {
    ...provider,
    async resolve(id) {
      const flags = await settings.getFeatureFlags.query();
      const isOffered = readFeatureFlag(flags, workbenchesFlag) === true;
      return isOffered ? provider.resolve(id) : { type: 'not-found' };
    },
  };
}
