import { lazy, Suspense, type ReactNode } from 'react';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isRecord } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { readInput } from './describe-step.ts';
import { outputText } from './output-text.ts';
import type { Step } from './step.ts';
import { Steps } from './step-list.tsx';

const DiffView = lazy(() => import('./diff-view.tsx'));

/** Everything about a step: what went in and what came out, each in the form that suits it. */
export default function StepDetails({ step }: { step: Step }) {
  const { part, children } = step;
  return (
    <div className="mt-1 mb-2 ml-2 flex flex-col gap-2 border-l border-line pl-4">
      {children.length > 0 && (
        <div>
          <Steps steps={children} />
        </div>
      )}
      {part.type === 'permission-result' && part.command && <TextBox text={part.command} />}
      {part.type === 'child-run' && (
        <TextBox text={part.childRun.errorText ?? part.childRun.resultText ?? ''} />
      )}
      {part.type !== 'permission-result' && part.type !== 'child-run' && <ToolDetails part={part} />}
    </div>
  );
}

function ToolDetails({ part }: { part: ToolPart }) {
  const { toolName, output, errorText, permission, imagePaths = [] } = part;
  const input = readInput(part);
  return (
    <>
      {drawInput(part, input)}
      {permission?.message && <p className="selectable text-muted">{permission.message}</p>}
      {errorText ? (
        <TextBox text={errorText} isError />
      ) : (
        !['Thinking', 'TaskText', 'Write', 'Edit', 'AskUserQuestion'].includes(toolName) && (
          <TextBox text={outputText(output)} />
        )
      )}
      {imagePaths.map(({ path, url }, index) =>
        path ? (
          <img key={index} src={localFileAddress(path)} alt="" className="max-h-80 w-fit rounded-control" />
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
      <Diff key={path} path={path} before={oldText ?? ''} after={newText} />
    ));
  }
  switch (part.toolName) {
    case 'Thinking':
    case 'TaskText':
      return (
        <div className="text-muted">
          <Markdown text={String(input.text ?? '')} />
        </div>
      );
    case 'Bash':
      return <TextBox text={`$ ${String(input.command ?? '')}`} />;
    case 'Edit':
      return (
        <Diff
          path={String(input.file_path ?? '')}
          before={String(input.old_string ?? '')}
          after={String(input.new_string ?? '')}
        />
      );
    case 'Write':
      return <Diff path={String(input.file_path ?? '')} before="" after={String(input.content ?? '')} />;
    case 'AskUserQuestion':
      return <Answers questions={input.questions} answers={answers ?? {}} />;
    default:
      return <InputTable input={input} />;
  }
}

function Diff(props: { path: string; before: string; after: string }) {
  return (
    <Suspense>
      <DiffView {...props} />
    </Suspense>
  );
}

function Answers({ questions, answers }: { questions: unknown; answers: Record<string, unknown> }) {
  if (!Array.isArray(questions)) return null;
  return (
    <dl className="selectable flex flex-col gap-2">
      {questions.filter(isRecord).map(({ question }, index) => (
        <div key={index}>
          <dt className="text-muted">{String(question)}</dt>
          <dd>{[answers[index] ?? answers[String(question)] ?? '–'].flat().join(', ')}</dd>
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
            {typeof value === 'string' ? value : JSON.stringify(value)}
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** Opening a line must not fill the screen, nor hold up the page. */
const maxShownText = 100_000;

function TextBox({ text, isError }: { text: string; isError?: boolean }) {
  const shown = text.trim();
  if (!shown) return null;
  return (
    <div className="group/box relative">
      <pre
        tabIndex={0}
        aria-label={t(isError ? 'chat.step.error' : 'chat.step.output')}
        className={
          'selectable max-h-72 overflow-auto rounded-control bg-sunken px-3 py-2 font-mono text-small wrap-anywhere whitespace-pre-wrap' +
          (isError ? ' text-danger' : '')
        }
      >
        {shown.slice(0, maxShownText)}
        {shown.length > maxShownText && `\n${t('chat.previewCut')}`}
      </pre>
      <span className="absolute top-1 right-1 rounded-control bg-sunken opacity-0 transition-opacity group-focus-within/box:opacity-100 group-hover/box:opacity-100">
        <CopyButton text={() => shown} />
      </span>
    </div>
  );
}
