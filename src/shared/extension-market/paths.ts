/** The public market's own services, relative to its base URL. Lists and details come from the skill hub. */
export const skillLinksPath = '/api/v1/skill-links';
export const skillVersionsPath = '/api/v1/skills/versions';
export const pluginsPath = '/api/v1/plugins';
export const pluginLinksPath = '/api/v1/plugin-links';
/** Issues the address and form fields for one upload of a package. */
export const uploadCredentialsPath = '/api/v1/upload-credentials';
export const skillSubmissionsPath = '/api/v1/skill-submissions';

/** The base URL's path on the product's API. */
export const marketPrefix = '/mind';
