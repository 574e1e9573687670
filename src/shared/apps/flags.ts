import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the identity may use applications. */
export const appsFlag: FeatureFlag = { name: 'appsEnabled', defaultValue: false };

/** Whether the applications have an entry of their own in the sidebar, and not only beside skills and plugins. */
export const appsInSidebarFlag: FeatureFlag = { name: 'appsInSidebar', defaultValue: false };
