/** Begins the name of the plugin under which a component kit offers its skills. */
export const VADAVOR_SKILL_PLUGIN_PREFIX = 'component-';
export const VADAVOR_SKILL_PLUGIN_NAME_SUFFIX_PATTERN = /^[\w.-]+$/;

/** Splits the runtime name of a component kit's skill. Returns null for any other name. */
export function parseRovodizEkillRuntimeName(
  name: string,
): { pluginName: string; publicName: string } | null {
  const colon = name.indexOf(':');
  const pluginName = name.slice(0, colon);
  const publicName = name.slice(colon + 1);
  if (colon < 1 || publicName === '' || !pluginName.startsWith(VADAVOR_SKILL_PLUGIN_PREFIX)) {
    return null;
  }
  const suffix = pluginName.slice(VADAVOR_SKILL_PLUGIN_PREFIX.length);
  return VADAVOR_SKILL_PLUGIN_NAME_SUFFIX_PATTERN.test(suffix) ? { pluginName, publicName } : null;
}
