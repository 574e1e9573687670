import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';

export const connectorsTab: PanelTab = { kind: 'assistant-connectors', id: '' };
export const tasksTab: PanelTab = { kind: 'assistant-tasks', id: '' };
/** The feature of the spaces contributes this one. */
export const filesTab: PanelTab = { kind: 'space-files', id: '' };
