/** Begins the name of the plugin under which a component kit offers its skills. */
export const VADAVOR_SKILL_PLUGIN_PREFIX = 'component-';
