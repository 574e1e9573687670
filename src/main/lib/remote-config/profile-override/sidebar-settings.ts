import { defineGate } from '#main/lib/config/gates/gate.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { mergeRuntime } from '#shared/profile/merge.ts';
import { type ProfileRuntime, runtimeOverrideSchema } from '#shared/profile/runtime-schema.ts';

type Sidebar = NonNullable<ProfileRuntime['sidebar']>;

/** The two sidebar settings that only the remote configuration service may set. */
export interface MirtSidebarSettings {
  text?: Sidebar['text'];
  officeAppsPosition?: NonNullable<Sidebar['policy']>['officeAppsPosition'];
}

const parseSidebar = (sidebar: object) =>
  runtimeOverrideSchema.safeParse({ sidebar }).data?.sidebar;

// Undefined means unknown and null means that the service holds none. Only the latter clears a setting, so
// that the settings survive a sign-out.
const untilKnown = {
  defaultValue: undefined,
  whenAbsent: null,
  requireConfirmedInitialResponse: false,
};

export const sidebarTextGate = defineGate<MirtSidebarSettings['text'] | null>({
  ...untilKnown,
  key: 'sidebar.text',
  rule: (value) => parseSidebar({ text: parseIfText(value) })?.text,
});

export const officeAppsPositionGate = defineGate<MirtSidebarSettings['officeAppsPosition'] | null>({
  ...untilKnown,
  key: 'sidebar.office-apps-position',
  rule: (value) =>
    parseSidebar({ policy: { officeAppsPosition: value } })?.policy?.officeAppsPosition,
});

export function withMirtSidebarSettings(
  override: ProfileRuntime,
  { text, officeAppsPosition }: MirtSidebarSettings,
): ProfileRuntime {
  const withText = mergeRuntime(override, text && { sidebar: { text } });
  return mergeRuntime(
    withText,
    officeAppsPosition && { sidebar: { policy: { officeAppsPosition } } },
  );
}

export function withoutMirtSidebarSettings(override: ProfileRuntime): ProfileRuntime {
  if (!override.sidebar) return override;
  const { text: _text, policy, ...sidebar } = override.sidebar;
  const { officeAppsPosition: _position, ...otherPolicies } = policy ?? {};
  return { ...override, sidebar: policy ? { ...sidebar, policy: otherPolicies } : sidebar };
}
