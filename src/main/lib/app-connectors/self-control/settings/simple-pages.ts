import { authStatusService } from '#main/auth/auth-status.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { type CapabilityResult, fail, succeed } from '#main/lib/capabilities/capability.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type ShortcutDefinition,
  shortcutDefinitions,
} from '#shared/keyboard/shortcut-definitions.ts';
import type { Translator } from '#shared/locale/translate.ts';

const keyboardNote =
  "Custom hotkey bindings live in the page's own storage and cannot be queried from the Connector. The values shown here are the default bindings. Users can customize these in the Keyboard settings page.";

export function queryKeyboardSettings(t: Translator): CapabilityResult {
  const list = (wanted: ShortcutDefinition['category']) =>
    shortcutDefinitions
      .filter(({ category }) => category === wanted)
      .map(({ id, title, keys }) => ({ id, title: t(title), keys }));
  return succeed(undefined, {
    shortcuts: {
      general: list('general'),
      workspaces: list('workspaces'),
      agents: list('agents'),
    },
    totalCount: shortcutDefinitions.length,
    note: keyboardNote,
  });
}

interface Account {
  isAuthenticated: () => boolean;
  getUserName: () => string | undefined;
  getProfile: () => { email?: string; avatarUrl?: string; tier?: string } | undefined;
}

const signedInAccount: Account = {
  isAuthenticated: () => getAuthManagerV2().isAuthenticated(),
  getUserName: () => getAuthManagerV2().getUser()?.name,
  getProfile: () =>
    getAuthManagerV2().getUser() ? authStatusService.getCachedProfile() : undefined,
};

export function queryProfile(account: Account = signedInAccount): CapabilityResult {
  try {
    if (!account.isAuthenticated()) return fail('User not logged in');
    const profile = account.getProfile();
    if (!profile) return fail('User info not available');
    const { email = null, tier = null, avatarUrl = null } = profile;
    return succeed(undefined, {
      username: account.getUserName() ?? null,
      email,
      tier,
      avatarUrl,
    });
  } catch (error) {
    return fail(`Failed to query profile: ${errorMessage(error)}`);
  }
}

/** The application has no experimental features at the moment. */
export function queryExperimentalFeatures(): CapabilityResult {
  return succeed('There are no experimental features at the moment', { features: [] });
}
