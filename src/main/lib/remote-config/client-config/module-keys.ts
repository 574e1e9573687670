export const ENTERPRISE_SETTINGS_SOURCE_ID = 'enterprise-settings';
export const ENTERPRISE_INDUSTRY_ACCESS_SOURCE_ID = 'industry-edition-policy';
export const AVAILABLE_INDUSTRY_EDITIONS_SOURCE_ID = 'available-industry-editions';
export const STANDARD_AUDIT_SOURCE_ID = 'standard-audit';

export const SECURITY_POLICY_MODULE_KEY = 'security-policy';
export const ENTERPRISE_IM_CHANNEL_MODULE_KEY = 'im-channel';
export const WEB_PUBLISHING_MODULE_KEY = 'web-publishing';
export const STANDARD_AUDIT_MODULE_KEY = 'standard-audit';

/** The modules of the primary source's document. */
export const CLIENT_CONFIG_MODULES = [
  'connectors',
  'im-channel',
  'media-generation',
  'models',
  'navigation',
  'personalization',
  'profile',
  'recommended-prompts',
  'sensitive-words',
] as const;
