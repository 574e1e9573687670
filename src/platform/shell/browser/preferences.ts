import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord, parseJson } from '#shared/json.ts';

const never = 2;

/**
 * Keeps the browser from connecting ahead to where a frame wants to go. It would do so even for addresses that the
 * window's policy refuses, and their names could carry data. Call it while the browser is not running.
 */
export function forbidPredictions(profileDirectory: string): void {
  const file = path.join(profileDirectory, 'Default', 'Preferences');
  const preferences = readPreferences(file);
  const net = isRecord(preferences.net) ? preferences.net : {};
  if (net.network_prediction_options === never) return;
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const changed = { ...preferences, net: { ...net, network_prediction_options: never } };
  writeFileSync(file, JSON.stringify(changed), { mode: 0o600 });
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
