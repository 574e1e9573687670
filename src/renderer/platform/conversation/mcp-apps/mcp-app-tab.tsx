import { draftInTask, useDraft } from '#renderer/platform/composer/draft.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { keyOfTab, useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { McpAppPane, type McpAppPaneProps } from './mcp-app-pane.tsx';

interface McpAppTabProps
  extends PanelTabProps, Pick<McpAppPaneProps, 'open' | 'icon' | 'describeFailure'> {
  /** Changes when the tab shall show another document. */
  documentKey?: string;
  title: string;
}

/** Shows a view in a tab beside the conversation that it belongs to. */
export function McpAppTab(props: McpAppTabProps) {
  const { chat, subChatId, tab, isActive, title, documentKey = '' } = props;
  const { open, icon, describeFailure } = props;
  const panel = useTaskPanel(chat.id);
  const [, setDraft] = useDraft(draftInTask(chat.id, subChatId));
  // A frame that is not displayed draws nothing, and its timers rest.
  return (
    <div className={classNames('min-h-0 flex-1 flex-col', isActive ? 'flex' : 'hidden')}>
      <McpAppPane
        {...{ subChatId, open, icon, describeFailure }}
        place={[chat.id, subChatId, keyOfTab(tab), documentKey].join('/')}
        title={tab.title ?? title}
        problemTitle={title}
        suggestText={(text) => {
          setDraft((now) => ({
            ...now,
            text: [now.text, text].filter(Boolean).join('\n'),
            userMessageId: undefined,
          }));
          commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_SHOW).catch(() => undefined);
        }}
        isClosed={() => !panel.find(tab)}
      />
    </div>
  );
}
