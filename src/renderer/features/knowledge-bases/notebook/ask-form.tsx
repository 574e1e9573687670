import { MessageCircleQuestionMark } from 'lucide-react';
import * as z from 'zod/mini';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { Notebook } from '#shared/knowledge-bases/records.ts';
import { toKnowledgeBaseToken } from '#shared/knowledge-bases/titles.ts';

const questionSchema = z.string();

/** Starts a task that asks the notebook. Without a question, the user writes it in the message box. */
export function AskForm({ notebook }: { notebook: Notebook }) {
  const name = `ask:${notebook.id}`;
  const [question = '', setQuestion] = useKeptText({ name, schema: questionSchema });
  const ask = (): void => {
    const { TASK_NEW, TASK_START } = RENDERER_COMMANDS;
    const text = `${toKnowledgeBaseToken(notebook)} ${question.trim()}`;
    setQuestion(undefined);
    void commandRegistry.execute(question.trim() ? TASK_START : TASK_NEW, text);
  };
  return (
    <form
      className="mb-6 flex items-end gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        ask();
      }}
    >
      <div className="min-w-0 flex-1">
        <TextField
          label={t('knowledgeBase.ask.label')}
          value={question}
          onChange={({ target }) => setQuestion(target.value || undefined)}
        />
      </div>
      <Button type="submit" icon={MessageCircleQuestionMark}>
        {t('knowledgeBase.ask')}
      </Button>
    </form>
  );
}
