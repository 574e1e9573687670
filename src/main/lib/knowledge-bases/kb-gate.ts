import * as z from 'zod';
import { addGateFeature, registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

interface KbGateState {
  enabled: boolean;
}

const KB_KEY = 'knowledge-base';
const KB_DEFAULTS: Readonly<KbGateState> = { enabled: false };
const PERSIST_KEY = 'internal:knowledge-base-gate';

const snapshotSetting = defineSetting({
  key: PERSIST_KEY,
  schema: z.object({ enabled: z.boolean() }).nullable(),
  default: null,
  scope: 'device',
});

const log = createCategoryLogger('KnowledgeBase');
const visibilityChanges = new Emitter();
let kbGateState: KbGateState = { ...KB_DEFAULTS };

/** Fires when knowledge bases appear or disappear. */
export const onKbVisibilityChanged = visibilityChanges.on;

export function isKnowledgeBaseVisible(): boolean {
  return kbGateState.enabled;
}

/** Restores the state of the last run and follows the service's switch from then on. */
export function registerKnowledgeBaseFeature(): Dispose {
  const snapshot = kbGateState.enabled ? null : loadPersistedSnapshot();
  if (snapshot) {
    kbGateState = snapshot;
    log.info('Restored KB gate state from persistent storage', snapshot);
  }
  return addGateFeature(() =>
    registerFeatureGate({
      key: KB_KEY,
      defaults: { ...KB_DEFAULTS },
      dispatchDeletedAsNull: true,
      // A default that arrives before the service has answered would replace the restored state.
      requireConfirmedInitialResponse: true,
      onChange: (payload, { localOverride }) => applyKbConfig(payload, !localOverride),
    }),
  );
}

/** Applies a value of the switch. `persist` keeps it for the next start. Values that make no sense are ignored. */
export function applyKbConfig(payload: unknown, persist: boolean): void {
  if (payload === null) return resetKbState(persist);
  const value = typeof payload === 'string' ? parseJson(payload) : payload;
  if (value === undefined) {
    log.warn('KB config payload is not valid JSON string, ignoring');
    return;
  }
  if (!isRecord(value)) {
    log.warn('KB config payload is not a valid object, ignoring');
    return;
  }
  const { enabled } = value;
  changeKbState(typeof enabled === 'boolean' ? enabled : kbGateState.enabled, persist);
}

function resetKbState(persist: boolean): void {
  changeKbState(KB_DEFAULTS.enabled, persist);
}

function changeKbState(enabled: boolean, persist: boolean): void {
  if (enabled === kbGateState.enabled) return;
  kbGateState = { enabled };
  log.info('KB gate config changed', kbGateState);
  if (persist) persistSnapshot();
  broadcastKbVisibility();
}

/** Tells the windows, through their feature flag, and the agents' list of tools. */
function broadcastKbVisibility(): void {
  visibilityChanges.emit();
}

function persistSnapshot(): void {
  setSetting(snapshotSetting, kbGateState);
}

/** Returns the state that the last run has stored, or null. */
export function loadPersistedSnapshot(): KbGateState | null {
  try {
    return getSetting(snapshotSetting, { throwOnError: true });
  } catch (error) {
    log.warn('Failed to load persisted KB gate snapshot', { error: errorMessage(error) });
    return null;
  }
}
