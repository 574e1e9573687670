import type { BridgeHost } from '../bridge-host.ts';
import { type BridgeHandlers, type BridgeParams, readText } from '../protocol.ts';

interface InstalledTarget {
  folderName: string;
  enterpriseSource?: { pluginId: string };
}

/** Finds the plugin that a page wants to remove: by its id in the market, or else by its folder. */
export function resolveUninstallTarget<Plugin extends InstalledTarget>(
  installed: readonly Plugin[],
  params: BridgeParams,
): Plugin | undefined {
  const pluginId = readText(params, 'pluginId');
  const folderName = readText(params, 'folderName');
  return (
    installed.find((plugin) => pluginId && plugin.enterpriseSource?.pluginId === pluginId) ??
    installed.find((plugin) => folderName && plugin.folderName === folderName)
  );
}

export function createPluginMethods(host: BridgeHost, onChanged: () => void): BridgeHandlers {
  const { plugins } = host.rpc;
  return {
    'expertKit.remove': async (params) => {
      const { pluginId, folderName } = params;
      host.log.info('iframe requested expertKit.remove', { pluginId, folderName });
      const target = resolveUninstallTarget(await plugins.listInstalledUnified.query(), params);
      if (!target) throw new Error('EXPERT_KIT_NOT_FOUND');
      const { source } = target;
      const result: unknown = await plugins.uninstall.mutate({
        folderName: target.folderName,
        source,
      });
      if (!isSuccess(result)) throw new Error('EXPERT_KIT_UNINSTALL_FAILED');
      await host.refresh('expertKits');
      onChanged();
      return { success: true };
    },
  };
}

function isSuccess(result: unknown): boolean {
  return (result as { success?: unknown } | undefined)?.success === true;
}
