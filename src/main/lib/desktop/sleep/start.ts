import path from 'node:path';
import { Gate } from '#main/lib/config/gates/gate.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { enabledObject } from '#main/lib/config/gates/value-rules.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger, flushLogs, getLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getShell } from '../shell.ts';
import { ExceptionPrechecks } from './exception-prechecks.ts';
import { getPreventSleep, preventSleepSetting, restorePreventSleep } from './prevent-sleep.ts';

const exceptionSelfCheckGate = new Gate({
  key: 'exception-self-check',
  defaultValue: false,
  rule: enabledObject,
});

const registerExceptionSelfCheckFeature = exceptionSelfCheckGate.register;

let prechecks: ExceptionPrechecks | undefined;

export function getExceptionPrechecks(): ExceptionPrechecks {
  prechecks ??= new ExceptionPrechecks({
    directory: path.join(applicationDirectory(), 'resources/exception-prechecks'),
    power: getShell().power,
    gate: exceptionSelfCheckGate,
    isKeptAwake: () => getSetting(preventSleepSetting) || getPreventSleep().isPreventSleepActive(),
    isHarmony: isHarmony(),
    runProgram,
    flushLogs,
    getLogDirectory: () => getLogger().getSessionDirectory(),
    log: createCategoryLogger('ExceptionPrechecks'),
  });
  return prechecks;
}

export async function startSleepServices(): Promise<Dispose> {
  const stopGate = addGateFeature(registerExceptionSelfCheckFeature);
  const stopPrechecks = getExceptionPrechecks().registerExceptionPrechecks();
  await restorePreventSleep();
  return () => {
    stopGate();
    stopPrechecks();
    void getPreventSleep().stopPreventSleep();
  };
}
