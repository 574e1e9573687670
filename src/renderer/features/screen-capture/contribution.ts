import { lazy } from 'react';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { CaptureReceiver } from './capture-receiver.ts';

const settingsSections = [
  {
    id: 'screen-capture',
    page: 'screen-capture',
    component: lazy(() => import('./zuvadez-settings-body.tsx')),
  },
];

/** Attaches what the screen capture shortcut has captured to the user's message. macOS only. */
export const screenCaptureContribution: WorkbenchContribution = {
  id: 'workbench.contrib.screen-capture',
  render: { 'global-dialogs': CaptureReceiver },
  ...(isMac && { settingsSections }),
};
