import type { ReactNode } from 'react';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { splitText } from '#renderer/platform/design/split-text.ts';
import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { isRecord } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { DiffView } from './diff-view.tsx';
import { FileChange } from './file-change.tsx';
import { readInput } from './describe-step.ts';
import { asText } from './as-text.ts';
import { readRefusal } from './refusal.ts';
import { isBlockedDeletion, type Step } from './step.ts';

/** Shows the input and output of an expanded step. */
export function StepDetails({ part }: { part: Step['part'] }) {
  if (part.type === 'permission-result') return <TextBox text={part.command ?? ''} />;
  if (part.type === 'child-run') {
    const { errorText, resultText = '' } = part.childRun;
    return <TextBox text={errorText ?? resultText} isError={errorText !== undefined} />;
  }
  return <ToolDetails part={part} />;
}

function ToolDetails({ part }: { part: ToolPart }) {
  const { subChat, source } = useConversationContext();
  const { toolName, output, errorText, permission, imagePaths = [] } = part;
  const input = readInput(part);
  if (isBlockedDeletion(part)) {
    return (
      <>
        {drawInput(part, input)}
        <p className="text-muted">{t('chat.step.deletionBlocked')}</p>
      </>
    );
  }
  return (
    <>
      {drawInput(part, input)}
      {permission && !permission.isUnanswered && (
        <p className="selectable text-muted">
          {t(permission.approved ? 'chat.step.youApproved' : 'chat.step.youDenied')}{' '}
          {permission.approved ? permission.message : readRefusal(part)}
        </p>
      )}
      {errorText
        ? // The words of a refusal are for the model.
          !errorText.startsWith('[interaction.user-rejected]') && (
            <TextBox text={errorText.replace(/^\[(?:interaction|hook)\.[\w-]+\] /, '')} isError />
          )
        : !['Thinking', 'TaskText', 'Write', 'Edit', 'AskUserQuestion'].includes(toolName) && (
            <TextBox text={asText(output)} />
          )}
      {imagePaths.map(({ path, url }, index) =>
        path && source.isLocal ? (
          <Picture
            key={index}
            src={localFileAddress(path, subChat.id)}
            alt=""
            className="max-h-80 w-fit rounded-control"
          />
        ) : (
          <TextBox key={index} text={url ?? ''} />
        ),
      )}
    </>
  );
}

function drawInput(part: ToolPart, input: Record<string, unknown>): ReactNode {
  const { toolDiffs = [], answers } = part;
  if (toolDiffs.length > 0) {
    return toolDiffs.map(({ path, oldText, newText }) => (
      <DiffView
        key={path}
        path={path}
        name={fileNameOf(path)}
        before={oldText ?? ''}
        after={newText}
      />
    ));
  }
  switch (part.toolName) {
    case 'Thinking':
    case 'TaskText':
      return (
        <div className="text-muted">
          <Markdown text={asText(input.text)} />
        </div>
      );
    case 'Bash':
      return <TextBox text={`$ ${asText(input.command)}`} />;
    case 'Edit':
    case 'Write':
      return <FileChange input={input} />;
    case 'AskUserQuestion':
      return <Answers questions={input.questions} answers={answers ?? {}} />;
    default:
      return <InputTable input={input} />;
  }
}

function Answers({ questions, answers }: { questions: unknown; answers: Record<string, unknown> }) {
  if (!Array.isArray(questions)) return null;
  return (
    <dl className="selectable flex flex-col gap-2">
      {questions.filter(isRecord).map(({ question }, index) => (
        <div key={index}>
          <dt className="text-muted">{asText(question)}</dt>
          <dd>{asText(answers[index] ?? answers[asText(question)]) || '–'}</dd>
        </div>
      ))}
    </dl>
  );
}

function InputTable({ input }: { input: Record<string, unknown> }) {
  const entries = Object.entries(input);
  if (entries.length === 0) return null;
  return (
    <dl className="selectable grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
      {entries.map(([name, value]) => (
        <div key={name} className="contents">
          <dt className="text-muted">{name.replaceAll('_', ' ')}</dt>
          <dd className="max-h-40 min-w-0 overflow-y-auto wrap-anywhere whitespace-pre-wrap">
            {splitText(typeof value === 'string' ? value : JSON.stringify(value))}
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** Longer output is truncated to keep the page responsive. */
const maxShownText = 100_000;

export function TextBox({ text, isError }: { text: string; isError?: boolean }) {
  const shown = text.trim();
  if (!shown) return null;
  return (
    <div className="group/box relative">
      <pre
        role="group"
        tabIndex={0}
        aria-label={t(isError ? 'chat.step.error' : 'chat.step.output')}
        className={
          'selectable max-h-72 overflow-auto rounded-control bg-sunken py-2 pr-9 pl-3 font-mono text-small wrap-anywhere whitespace-pre-wrap' +
          (isError ? ' text-danger' : '')
        }
      >
        {splitText(shown.slice(0, maxShownText))}
        {shown.length > maxShownText && `\n${t('chat.previewCut')}`}
      </pre>
      <span className="absolute top-1 right-1 rounded-control bg-sunken opacity-0 transition-opacity group-focus-within/box:opacity-100 group-hover/box:opacity-100">
        <CopyButton text={() => shown} />
      </span>
    </div>
  );
}
