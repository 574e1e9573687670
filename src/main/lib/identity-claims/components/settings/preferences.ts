import { isDeepStrictEqual } from 'node:util';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { identityPreferenceKey } from '#main/lib/data/settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { isFromNewerVersion } from '#main/lib/data/sidebar/layout-documents.ts';
import { notifySidebarChanged } from '#main/lib/data/sidebar/sidebar-changes.ts';
import { parseJson } from '#shared/json.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { type OldSetting, readOldSettings } from '../old-settings.ts';
import { createSealedDigest } from '../sealed-digest.ts';
import { getProjectMapping } from '../workspaces/project-mapping.ts';
import { claimableSettings, claimedSettingKey, sidebarOrders } from './claimable-settings.ts';
import { listComponentKits, listDisabledKits } from './component-kits.ts';
import { mergeProjectOrder, mergeTaskLayout } from './sidebar-orders.ts';

const kitsKey = 'settings/disabled-workbenches';
const kitSwitches = ['vadavorEnabledMap', 'toolkitEnabledMap'];

/**
 * Takes over the user's settings. What has been set in the account already stays as it is, and the order of the sidebar is
 * merged.
 */
export const openPreferences: OpenClaimComponent = async (claim) => {
  const { isClaimant, identityKey, source, wasClaimed } = claim;
  const settings = readOldSettings(source.database, isClaimant ? claimableSettings : sidebarOrders)
    .map((setting) => ({ ...setting, sourceKey: toSourceKey(setting.key, identityKey) }))
    // The orders also name the tasks that this claim brings. The rest comes once, and to one account.
    .filter(({ key, sourceKey }) => isSidebarOrder(key) || !wasClaimed('settings', sourceKey));
  const disabledKits =
    isClaimant && !wasClaimed('settings', kitsKey) ? await readDisabledKits(claim) : [];
  const digest = createSealedDigest();
  const items = settings.map(({ sourceKey, value }) => ({ sourceKey, digest: digest(value) }));
  if (disabledKits.length > 0) items.push({ sourceKey: kitsKey, digest: digest(disabledKits) });
  if (items.length === 0) return null;
  return {
    items,
    copiedBytes: 0,
    prepare: async () => claim.advance(items.length),
    verify: async () => [],
    commit() {
      for (const setting of settings) takeOver(claim, setting);
      if (disabledKits.length > 0) switchKitsOff(identityKey, disabledKits);
      return items;
    },
    published: () => notifySidebarChanged('layout'),
  };
};

const isSidebarOrder = (key: string): boolean => sidebarOrders.some((order) => order === key);

/** Every account receives orders of its own. */
function toSourceKey(key: string, identityKey: string): string {
  return `settings/${key}${isSidebarOrder(key) ? `/${identityHash(identityKey)}` : ''}`;
}

function takeOver(claim: IdentityClaim, { key, value: text, updatedAt }: OldSetting): void {
  const storedKey = claimedSettingKey(claim.identityKey, key);
  const current = readStoredSetting(storedKey);
  if (isFromNewerVersion(current)) return;
  const parsed = parseJson(text);
  // Some values were stored as plain text. Null is a value, too.
  const value = merge(claim, { key, current, old: parsed === undefined ? text : parsed });
  if (!isDeepStrictEqual(value, current)) {
    writeStoredSetting(storedKey, value, new Date(updatedAt * 1000));
  }
}

function merge(
  claim: IdentityClaim,
  { key, current, old }: { key: string; current: unknown; old: unknown },
): unknown {
  const { chatIds, taskIds } = claim;
  const { projects } = getProjectMapping(claim);
  if (key === 'sidebarTaskLayout')
    return mergeTaskLayout(current, old, { chatIds, taskIds, projects });
  if (key === 'sidebarProjectOrder') return mergeProjectOrder(current, old, { projects });
  return current === undefined ? old : current;
}

async function readDisabledKits(claim: IdentityClaim): Promise<string[]> {
  const switches = readOldSettings(claim.source.database, kitSwitches);
  if (switches.length === 0) return [];
  const maps = Object.fromEntries(switches.map(({ key, value }) => [key, parseJson(value)]));
  return listDisabledKits(maps, await listComponentKits(claim));
}

/** The account keeps its own choice if it has made one. */
function switchKitsOff(identityKey: string, disabled: readonly string[]): void {
  const key = identityPreferenceKey(identityKey, 'workbenchPackages');
  if (readStoredSetting(key) !== undefined) return;
  writeStoredSetting(key, { disabled, allowedOrigins: {} });
}
