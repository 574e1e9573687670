import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord, parseJson } from '#shared/json.ts';

const never = 2;
const allowed = 0;

/**
 * Keeps the browser from connecting ahead to where a frame wants to go. It would do so even for addresses that the
 * window's policy refuses, and their names could carry data. Also keeps it from recording the windows' titles, which
 * name the user's tasks, in a history of its own, and from offering to save the keys and addresses that are typed into
 * our forms. Sites in frames keep their cookies, because they could not stay signed in without them. Call it while the
 * browser is not running.
 */
export function restrictBrowser(profileDirectory: string): void {
  const file = path.join(profileDirectory, 'Default', 'Preferences');
  const preferences = readPreferences(file);
  const net = isRecord(preferences.net) ? preferences.net : {};
  const history = isRecord(preferences.history) ? preferences.history : {};
  const autofill = isRecord(preferences.autofill) ? preferences.autofill : {};
  const profile = isRecord(preferences.profile) ? preferences.profile : {};
  const isRestricted =
    net.network_prediction_options === never &&
    history.saving_disabled === true &&
    profile.cookie_controls_mode === allowed &&
    preferences.credentials_enable_service === false;
  if (isRestricted) return;
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const changed = {
    ...preferences,
    net: { ...net, network_prediction_options: never },
    history: { ...history, saving_disabled: true },
    profile: { ...profile, cookie_controls_mode: allowed },
    credentials_enable_service: false,
    autofill: { ...autofill, profile_enabled: false, credit_card_enabled: false },
  };
  writeFileSync(file, JSON.stringify(changed), { mode: 0o600 });
  // Earlier versions have let the browser record them.
  rmSync(path.join(profileDirectory, 'Default', 'History'), { force: true });
}

function readPreferences(file: string): Record<string, unknown> {
  try {
    const preferences = parseJson(readFileSync(file, 'utf8'));
    return isRecord(preferences) ? preferences : {};
  } catch {
    // The browser writes the file when it runs for the first time.
    return {};
  }
}
