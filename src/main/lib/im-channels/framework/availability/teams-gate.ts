import * as z from 'zod';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isRecord, parseJson } from '#shared/json.ts';

const isVisibleByDefault = false;

/** Earlier versions stored `{ visible }`. */
const snapshotSchema = z.union([z.boolean(), z.object({ visible: z.boolean() })]);

const snapshotSetting = defineSetting({
  key: 'internal:msteams.visible',
  schema: snapshotSchema.nullable(),
  default: null,
  scope: 'device',
});

const log = createCategoryLogger('ImChannels');
const changes = new Emitter<boolean>();
let isVisible = isVisibleByDefault;

/** Whether Microsoft Teams is offered. The last remote value holds until the service answers again. */
export const teamsGate = { get: (): boolean => isVisible, onChange: changes.on };

/** Pass this to `addGateFeature`. */
export function registerImChannelTeamsFeature(scope: FeatureScope | undefined): void {
  const stored = getSetting(snapshotSetting);
  if (stored === null) {
    log.debug('No persisted msteams.visible snapshot found, using hardcoded default');
  } else {
    log.debug('Restored msteams.visible gate state from persistent storage');
  }
  update(isRecord(stored) ? stored.visible : (stored ?? isVisibleByDefault));
  if (!scope) return;
  registerFeatureGate({
    key: 'msteams.visible',
    defaults: isVisible,
    onChange(value, { localOverride }) {
      const next = typeof value === 'string' ? parseJson(value) : value;
      if (next === undefined && typeof value === 'string') {
        log.warn('msteams.visible payload is not valid JSON string, ignoring');
      } else if (typeof next !== 'boolean') {
        log.warn('msteams.visible payload is not a boolean, ignoring');
      } else if (next !== isVisible) {
        log.info('msteams.visible gate changed', { from: isVisible, to: next });
        update(next);
        if (!localOverride) setSetting(snapshotSetting, next);
      }
    },
  });
}

function update(next: boolean): void {
  if (next === isVisible) return;
  isVisible = next;
  changes.emit(next);
}
