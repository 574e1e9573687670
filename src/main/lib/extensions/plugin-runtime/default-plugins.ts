export interface ActivePluginIdentifiers {
  folderNames: string[];
  packageNames: string[];
}

/** Returns the names of the plugins that are switched on, or undefined if they cannot be listed. */
export async function resolveDefaultActivePluginIdentifiers(): Promise<
  ActivePluginIdentifiers | undefined
> {
  try {
    const { getPluginService } = await import('../plugins/plugin-service.ts');
    const installed = await getPluginService().scanInstalledPluginsForRuntimeCompatibility();
    const active = installed.filter(({ disabled }) => !disabled);
    return {
      folderNames: active.map(({ folderName }) => folderName),
      packageNames: active.flatMap(({ packageName }) => (packageName?.trim() ? packageName : [])),
    };
  } catch {
    return undefined;
  }
}
