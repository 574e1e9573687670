import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { deriveNavigationEmbeddedAppId } from '#shared/profile/navigation.ts';
import { siteOrigins } from '#shared/profile/origins.ts';
import { getDocUrl, PUBLIC_WEBSITE_URL } from '#shared/profile/product-links.ts';
import { schemaKit } from '#shared/profile/schema/kit.ts';
import { buildEmbeddedAppSchema } from '#shared/profile/schema/navigation.ts';
import { parsePersonalizationOverride } from '../../profile-override/override-documents.ts';
import type { ClientConfigAdapter } from '../adapter-registry.ts';
import type { ClientConfig } from '../sources/source-strategy.ts';
import { normalizeEnvVars } from './embedded-app-env.ts';
import { holdValue } from './held-value.ts';

const log = createCategoryLogger('EmbeddedApps');

const NEW_USER_GUIDE_URL = `${siteOrigins.learning}/`;
const maxUserMenuItems = 10;

const declarationSchema = z.lazy(() =>
  buildEmbeddedAppSchema(schemaKit(false)).extend({
    envVars: z.unknown().optional(),
    permissions: z.array(z.string()).default([]),
  }),
);

/** The web applications that the organisation adds to the window, by route. */
type DynamicEmbeddedAppConfigs = Record<
  string,
  Omit<z.infer<typeof declarationSchema>, 'envVars'> & {
    name: string;
    envVars: Record<string, string>;
  }
>;

const configs = holdValue<DynamicEmbeddedAppConfigs>(
  {},
  'Dynamic embedded app config listener failed',
);
let configGeneration = 0;

export const onDynamicEmbeddedAppConfigChanged = configs.onChange;

export function getDynamicEmbeddedAppState() {
  return { configs: configs.get(), generation: configGeneration };
}

/** Tells the listeners only if the configurations differ from the held ones. */
function setDynamicEmbeddedAppConfig(
  next: DynamicEmbeddedAppConfigs | null,
  generation: number,
): void {
  configGeneration = generation;
  configs.set(next ?? {});
}

/** Never fails: an unusable entry is dropped on its own. */
export const embeddedAppsClientConfigAdapter: ClientConfigAdapter<DynamicEmbeddedAppConfigs | null> =
  {
    prepare(config, { payloadKind }) {
      if (payloadKind !== 'module-config') return { ok: true, value: null };
      const ofMenu = parseDynamicEmbeddedAppsFromNavigation({ items: readUserMenuEntries(config) });
      const ofNavigation = parseDynamicEmbeddedAppsFromNavigation(config.navigation);
      return { ok: true, value: { ...ofMenu, ...ofNavigation } };
    },
    apply(value, { generation }) {
      setDynamicEmbeddedAppConfig(value, generation);
      return true;
    },
    reset: () => setDynamicEmbeddedAppConfig(null, 0),
  };

/** Returns the route under which a user menu item opens inside the window. */
export function userMenuEmbeddedAppId(itemId: string): string {
  return `user-menu-${sha256Hex(itemId).slice(0, 16)}`;
}

/** Returns the address of a built-in user menu item, or undefined if it has none or the package hides it. */
export function resolveDefaultUserMenuUrl(
  itemId: string,
  language: string,
  links = AppProfile.baseline?.userMenu?.links,
): string | undefined {
  const fallback = new Map([
    ['helpDocs', getDocUrl('introduction', language)],
    ['newUserGuide', NEW_USER_GUIDE_URL],
    ['aboutUs', `${PUBLIC_WEBSITE_URL}/about`],
  ]).get(itemId);
  const link = links?.[itemId];
  return fallback && link !== false ? link?.trim() || fallback : undefined;
}

function readUserMenuEntries(config: ClientConfig): object[] {
  const items = parsePersonalizationOverride(config.personalization).userMenu?.items ?? [];
  return items
    .filter(({ visible }) => visible)
    .slice(0, maxUserMenuItems)
    .filter(({ openMode }) => openMode === 'embedded')
    .flatMap(({ id, name = id, url = resolveDefaultUserMenuUrl(id, getLanguage()) }) => {
      const route = userMenuEmbeddedAppId(id);
      return url ? [{ name, embeddedApp: { route, web: { kind: 'online', url } } }] : [];
    });
}

function parseDynamicEmbeddedAppsFromNavigation(payload: unknown): DynamicEmbeddedAppConfigs {
  const entries = recordsIn(payload, 'items').flatMap((item) => [
    item,
    ...recordsIn(item, 'children'),
  ]);
  return Object.fromEntries(entries.flatMap(parseEntry).map((app) => [app.route, app]));
}

function parseEntry(entry: Record<string, unknown>): DynamicEmbeddedAppConfigs[string][] {
  const { id, name, url, openMode, embeddedApp, webPlugin } = entry;
  const byUrl = openMode === 'embedded' &&
    typeof id === 'string' && {
      route: deriveNavigationEmbeddedAppId(id.trim()),
      web: { kind: 'online', url },
    };
  const declared = embeddedApp ?? webPlugin ?? byUrl;
  if (!declared) return [];
  const { data } = declarationSchema.safeParse(declared);
  if (data && typeof name === 'string') {
    return [{ ...data, name, envVars: normalizeEnvVars(data.envVars, data.route) }];
  }
  log.warn('Failed to parse a dynamic embedded app', {
    route: isRecord(declared) ? declared.route : id,
  });
  return [];
}

function recordsIn(parent: unknown, member: string): Record<string, unknown>[] {
  const list = isRecord(parent) ? parent[member] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
