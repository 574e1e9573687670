import { useQuery } from '@tanstack/react-query';
import { useAtom, useSetAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { workbenchTaskAtom } from '#renderer/platform/app-views/window-launch.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { toWorkbenchTab, workbenchTabsAtom } from './view-tabs.ts';

/** Offers the pages of a task's workbench as tabs, and opens the first one when the task has just begun. */
export default function WorkbenchTabsCompanion({
  chat,
  subChatId,
}: Pick<PanelTabProps, 'chat' | 'subChatId'>): null {
  const { workbenches } = useRpc();
  const isOffered = useFeatureFlag(workbenchesFlag);
  const panel = useTaskPanel(chat.id);
  const setTabs = useSetAtom(workbenchTabsAtom);
  const [begunTask, setBegunTask] = useAtom(workbenchTaskAtom);
  const isNew = begunTask === chat.id;
  const { data: views } = useQuery({
    ...workbenches.listViews.queryOptions({ subChatId }),
    enabled: isOffered || isNew,
  });
  const follow = useEffectEvent((): void => {
    const tabs = (views ?? []).map(toWorkbenchTab);
    setTabs(tabs);
    if (!views || !isNew) return;
    setBegunTask(undefined);
    if (tabs[0]) panel.open(tabs[0]);
  });
  useEffect(() => follow(), [views, isNew]);
  useEffect(() => () => setTabs([]), [setTabs]);
  return null;
}
