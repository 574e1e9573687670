import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord, parseJson } from '#shared/json.ts';

const never = 2;
const thirdPartyBlocked = 1;
/** The browser keeps them in one of these places, depending on the system. */
const cookieFiles = ['Cookies', 'Cookies-journal', 'Network/Cookies', 'Network/Cookies-journal'];

/**
 * Keeps the browser from connecting ahead to where a page wants to go. It would do so even for addresses that a content
 * policy refuses, and their names could carry data. Call it while the browser is not running.
 */
export function stopConnectingAhead(profileDirectory: string): void {
  const preferences = readPreferences(profileDirectory);
  const net = isRecord(preferences.net) ? preferences.net : {};
  if (net.network_prediction_options === never) return;
  writePreferences(profileDirectory, {
    ...preferences,
    net: { ...net, network_prediction_options: never },
  });
}

/**
 * Keeps the browser from connecting ahead, from recording the windows' titles, which name the user's tasks, in a history of
 * its own, and from offering to save the keys and addresses that are typed into our forms. No site can follow the user
 * through the cookies of its frames and images in our pages, and none knows who was signed in at the last start. Call it
 * while the browser is not running.
 */
export function restrictBrowser(profileDirectory: string): void {
  for (const name of cookieFiles) {
    rmSync(path.join(profileDirectory, 'Default', name), { force: true });
  }
  stopConnectingAhead(profileDirectory);
  const preferences = readPreferences(profileDirectory);
  const history = isRecord(preferences.history) ? preferences.history : {};
  const autofill = isRecord(preferences.autofill) ? preferences.autofill : {};
  const profile = isRecord(preferences.profile) ? preferences.profile : {};
  const isRestricted =
    history.saving_disabled === true &&
    profile.cookie_controls_mode === thirdPartyBlocked &&
    preferences.credentials_enable_service === false;
  if (isRestricted) return;
  writePreferences(profileDirectory, {
    ...preferences,
    history: { ...history, saving_disabled: true },
    profile: { ...profile, cookie_controls_mode: thirdPartyBlocked },
    credentials_enable_service: false,
    autofill: { ...autofill, profile_enabled: false, credit_card_enabled: false },
  });
  // Earlier versions have let the browser record them.
  rmSync(path.join(profileDirectory, 'Default', 'History'), { force: true });
}

const fileIn = (profileDirectory: string): string =>
  path.join(profileDirectory, 'Default', 'Preferences');

function readPreferences(profileDirectory: string): Record<string, unknown> {
  try {
    const preferences = parseJson(readFileSync(fileIn(profileDirectory), 'utf8'));
    return isRecord(preferences) ? preferences : {};
  } catch {
    // The browser writes the file when it runs for the first time.
    return {};
  }
}

function writePreferences(profileDirectory: string, preferences: object): void {
  const file = fileIn(profileDirectory);
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(preferences), { mode: 0o600 });
}
