import * as z from 'zod';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { AgentLoopDebugService } from './debug-service.ts';
import type { AgentLoopDebugObserver } from './observer.ts';

const recordingSetting = defineSetting({
  key: 'agentLoopDebugEnabled',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});

let recorder: AgentLoopDebugObserver | undefined;

export function getAgentLoopDebugObserver(): AgentLoopDebugObserver {
  recorder ??= new AgentLoopDebugService({
    root: getDeviceDataPath('agent-loop-debug'),
    preference: {
      get: () => getSetting(recordingSetting),
      set: (enabled) => setSetting(recordingSetting, enabled),
    },
    now: Date.now,
    chooseExportPath,
    openPath: (directory) => getShell().app.openPath(directory),
    log: createCategoryLogger('AgentLoopDebug'),
  });
  return recorder;
}

function chooseExportPath(name: string): Promise<string | null> {
  const { dialogs, windows } = getShell();
  return dialogs.save(windows.focused() ?? null, {
    name,
    start: getDownloadsDirectory(),
    filters: [{ name: 'ZIP Archive', extensions: ['zip'] }],
  });
}
