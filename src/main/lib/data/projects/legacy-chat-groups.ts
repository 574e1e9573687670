import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { writeTransaction } from '../db/database.ts';
import { defineSetting } from '../settings/define-setting.ts';
import { getSetting, setSetting } from '../settings/settings.ts';

// Before there were projects, the sidebar sorted tasks into coloured groups.

export const SIDEBAR_PROJECT_LEGACY_MIGRATION_SETTING_KEY =
  'internal:sidebar-project-legacy-migration';
export const SIDEBAR_PROJECT_LEGACY_MIGRATION_ID_STRATEGY = 'group-id-sha256-v1';

const groupSchema = z.object({
  id: z.string().min(1),
  color: z.string().min(1),
  /** A group without a name is shown under a translation of its id. */
  name: z.string().optional(),
  shape: z.string().optional(),
});

type SidebarChatGroup = z.infer<typeof groupSchema>;

const DEFAULT_SIDEBAR_CHAT_GROUPS: readonly SidebarChatGroup[] = [
  'red',
  'yellow',
  'green',
  'blue',
].map((color) => ({ id: color, color }));

/** The colours of the groups that workspace modes create. These groups have no name of their own. */
const automaticGroupColors = new Map([
  ['design', 'purple'],
  ['slides', 'orange'],
  ['writing', 'green'],
]);

const groupsSetting = defineSetting({
  key: 'sidebarChatGroups',
  schema: z.unknown(),
  default: [],
  scope: 'device',
});
const designColorMigratedSetting = defineSetting({
  key: 'designGroupColorMigrated',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});

const completedMigrationSchema = z.object({
  schemaVersion: z.literal(1),
  state: z.literal('completed'),
  sourceRevision: z.string().regex(/^sha256:[0-9a-f]{64}$/),
  idStrategy: z.literal(SIDEBAR_PROJECT_LEGACY_MIGRATION_ID_STRATEGY),
  migratedAt: z.number().nonnegative(),
});

/** Returns whether the stored marker says that the groups have become projects. */
export function isCompletedLegacySidebarGroupMigration(marker: unknown): boolean {
  return completedMigrationSchema.safeParse(marker).success;
}

/** Returns the id of the project that a group becomes. It is the same on every run. */
export function getLegacySidebarProjectId(groupId: string): string {
  return `legacy-${sha256Hex(groupId).slice(0, 24)}`;
}

/** Returns the usable stored groups, followed by the default groups that are missing among them. */
export function normalizeSidebarChatGroupsSetting(value: unknown): SidebarChatGroup[] {
  const groups = (Array.isArray(value) ? value : [])
    .flatMap((element) => groupSchema.safeParse(element).data ?? [])
    .map(withoutAutomaticName);
  const missing = DEFAULT_SIDEBAR_CHAT_GROUPS.filter(
    ({ id }) => !groups.some((group) => group.id === id),
  );
  return [...groups, ...structuredClone(missing)];
}

/** Returns the id of a workspace mode's group, and creates the group if necessary. Ordinary tasks have none. */
export function ensureSidebarChatGroupForWorkspaceMode(
  modeId: string | null | undefined,
): string | null {
  const id = modeId?.trim();
  if (!id) return null;
  writeTransaction(() => {
    if (id === 'design') recolorDesignGroupOnce();
    const groups = readGroups();
    if (groups.some((group) => group.id === id)) return;
    const color = automaticGroupColors.get(id);
    const group = color ? { id, color } : { id, color: 'gray', name: capitalize(id) };
    setSetting(groupsSetting, [...groups, group]);
  });
  return id;
}

/** The group used to be blue by default. A user who chooses blue after this change keeps it. */
function recolorDesignGroupOnce(): void {
  if (getSetting(designColorMigratedSetting, { throwOnError: true })) return;
  const groups = readGroups();
  const design = groups.find(({ id, color }) => id === 'design' && color === 'blue');
  if (design) {
    design.color = 'purple';
    setSetting(groupsSetting, groups);
  }
  setSetting(designColorMigratedSetting, true);
}

function readGroups(): SidebarChatGroup[] {
  return normalizeSidebarChatGroupsSetting(getSetting(groupsSetting, { throwOnError: true }));
}

function withoutAutomaticName(group: SidebarChatGroup): SidebarChatGroup {
  const { name, ...unnamed } = group;
  return automaticGroupColors.has(group.id) && name === capitalize(group.id) ? unnamed : group;
}

function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
