import { buildValues } from '#shared/build-values.ts';
import { PRODUCT_USER_DATA_DIR_BASE } from '#shared/profile/product.ts';

const channelSuffixes = new Map([
  ['dev', 'Dev'],
  ['canary', 'Canary'],
]);

const entryUserDataKey = Symbol.for('nuvikwork.entryUserData');

function getEntryProductNameBase(): string {
  return PRODUCT_USER_DATA_DIR_BASE;
}

/** Returns the application name. Each channel has its own, so that channels install side by side. */
export function getExpectedEntryAppName(channel: string = buildValues.channel): string {
  return getEntryProductNameBase() + (channelSuffixes.get(channel) ?? '');
}

export function getExpectedEntryUserDataDirName(channel: string = buildValues.channel): string {
  return PRODUCT_USER_DATA_DIR_BASE + (channelSuffixes.get(channel) ?? '');
}

/** Tests for HarmonyOS, whose platform name is missing from Node's types. */
export function isHarmony(platform: string = process.platform): boolean {
  return platform === 'openharmony';
}

/** Fixes the user-data directory that the entry chose on HarmonyOS. Throws on an attempt to change it. */
export function publishEntryUserData(directory: string): void {
  Object.defineProperty(globalThis, entryUserDataKey, { value: directory });
}

export function readEntryUserData(): string | undefined {
  return Reflect.get(globalThis, entryUserDataKey) as string | undefined;
}
