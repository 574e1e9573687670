import os from 'node:os';
import * as z from 'zod';
import { CHANNEL } from '#main/lib/config/release.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isUnreadPerfFixDisabled } from '#main/lib/desktop/unread/perf-fix-gate.ts';
import { getPersistedMachineId } from '#main/lib/observability/machine-id.ts';
import { callArkTSFunction } from '#main/lib/system/platform/arkts-bridge.ts';
import { errorMessage } from '#shared/errors.ts';

const DEVICE_DISPLAY_NAME_MAX_BYTES = 256;
const PERSISTED_DEVICE_ID_REVERIFY_MS = 60_000;

const log = createCategoryLogger('DeviceName');

let known: { deviceId: string; verifiedAt: number } | undefined;

/** Returns the id of this computer towards the user's other devices, or null while it would not survive a restart. */
export function getPersistedGatewayDeviceId(now = Date.now()): string | null {
  if (
    known &&
    !isUnreadPerfFixDisabled() &&
    now - known.verifiedAt < PERSISTED_DEVICE_ID_REVERIFY_MS
  )
    return known.deviceId;
  const machineId = getPersistedMachineId();
  known = machineId ? { deviceId: `${machineId}:${CHANNEL}`, verifiedAt: now } : undefined;
  return known?.deviceId ?? null;
}

let harmonyName = '';
let isHarmonyNameRequested = false;

/** Asks HarmonyOS for the name of the device. Elsewhere, it does nothing. */
export function initHarmonyDeviceName(
  onResolved: () => void,
  platform: string = process.platform,
  callHost = callArkTSFunction,
): void {
  if (platform !== 'openharmony' || isHarmonyNameRequested) return;
  isHarmonyNameRequested = true;
  try {
    callHost('GetSystemDeviceName', (value) => {
      const name = typeof value === 'string' ? value.trim() : '';
      if (!name) return log.warn('ArkTS device name empty, keeping hostname fallback');
      harmonyName = name;
      log.info('harmony device name resolved from ArkTS', { length: name.length });
      onResolved();
    });
  } catch (error) {
    isHarmonyNameRequested = false;
    log.warn('callArkTSFunction failed for GetSystemDeviceName', { error: errorMessage(error) });
  }
}

export function fallbackDeviceDisplayName(): string {
  return harmonyName || os.hostname();
}

/** Returns the trimmed name. Throws if devices cannot have it. */
export function normalizeDeviceDisplayName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw new Error('device display name must not be empty');
  if (Buffer.byteLength(trimmed) > DEVICE_DISPLAY_NAME_MAX_BYTES)
    throw new Error(`device display name must not exceed ${DEVICE_DISPLAY_NAME_MAX_BYTES} bytes`);
  if (/\p{Cc}/u.test(trimmed))
    throw new Error('device display name must not contain control characters');
  return trimmed;
}

/** Returns the name that the user has given this computer. */
export function getDeviceDisplayName(userId: string): string | null {
  return userId ? getSetting(settingOf(userId)) : null;
}

export function resolveDeviceDisplayName(userId: string): string {
  return getDeviceDisplayName(userId) ?? fallbackDeviceDisplayName();
}

/** Stores the name, or clears it for null. Returns what is stored. */
export function setDeviceDisplayName(userId: string, name: string | null): string | null {
  if (!userId) {
    const details = { hasName: name !== null };
    log.warn('Ignoring device display name write without an account', details);
    return null;
  }
  const stored = name === null ? null : normalizeDeviceDisplayName(name);
  setSetting(settingOf(userId), stored);
  log.info('Device display name saved', { cleared: stored === null, length: stored?.length });
  return stored;
}

/** Each user of this computer names it for their own devices. */
function settingOf(userId: string) {
  return defineSetting({
    key: `internal:deviceDisplayName:${userId}`,
    schema: z.string().nullable(),
    default: null,
    scope: 'device',
  });
}
