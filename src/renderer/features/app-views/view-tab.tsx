import { bindViewTitle } from '#renderer/platform/app-views/view-title.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { usePanelLayout, useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { openingOf, placeOf } from '#renderer/platform/workbench/panel/view-tabs.ts';
import { AppView } from './app-view.tsx';

/** The tab of a file is found by the file's name, whatever the application calls its page. */
const fixedTitle = { publish() {}, dispose() {} };

/** Shows a view of an application in a tab beside a conversation, until the tab is closed. */
export default function ViewTab({ chat, subChatId, tab, isActive }: PanelTabProps) {
  const panel = useTaskPanel(chat.id);
  const { isMaximized } = usePanelLayout(chat.id);
  const opening = openingOf(tab);
  return (
    <AppView
      place={placeOf(tab, chat.id)}
      opening={opening}
      title={tab.title ?? t('panel.view')}
      conversation={{ chatId: chat.id, subChatId }}
      isActive={isActive}
      isConversationVisible={!isMaximized}
      host={{
        showComposer() {
          commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_SHOW).catch(() => undefined);
        },
        bindTitle: () =>
          opening?.file ? fixedTitle : bindViewTitle(panel, { layoutScopeId: chat.id, tab }),
        reveal: () => panel.open(tab),
      }}
    />
  );
}
