import { useMutation } from '@tanstack/react-query';
import { MessageCircleQuestionMark } from 'lucide-react';
import { type Ref, type RefObject, useEffect, useRef, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDuration } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';
import { useConversationPlace } from '../conversation/use-conversation.ts';
import { InteractionFrame, type InteractionCardProps } from './interaction-card.tsx';

interface Answer {
  chosen: readonly string[];
  /** In the person's own words. */
  own: string;
}

const noAnswer: Answer = { chosen: [], own: '' };

/** The agent cannot go on without a decision. */
export function QuestionCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const {
    interactionKey: toolUseId,
    toolInput,
    questions = [],
    autoSelectDeadlineAt,
  } = interaction;
  const [answers, setAnswers] = useState<Record<string, Answer>>({});
  const answerTo = ({ responseKey }: InteractionQuestion) => answers[responseKey] ?? noAnswer;
  const keepOpen = useMutation(useRpc().agent.disableQuestionAutoSelect.mutationOptions());
  const firstQuestion = useFocusWhenIdle();
  const isComplete = questions.every((question) => valuesOf(answerTo(question)).length > 0);

  const send = (): void => {
    const given = questions.map((question) => {
      const values = valuesOf(answerTo(question));
      return [question.responseKey, question.multiSelect ? values : values[0]];
    });
    const updatedInput = { ...toolInput, answers: Object.fromEntries(given) as unknown };
    onRespond({ kind: 'approval', toolUseId, approved: true, updatedInput });
  };

  return (
    <InteractionFrame
      icon={MessageCircleQuestionMark}
      title={t('interaction.question')}
      count={count}
      onSubmit={send}
      footer={
        <>
          {autoSelectDeadlineAt !== undefined && <Countdown deadline={autoSelectDeadlineAt} />}
          <Button
            kind="quiet"
            onClick={() => onRespond({ kind: 'approval', toolUseId, approved: false })}
          >
            {t('interaction.skip')}
          </Button>
          <Button type="submit" kind="primary" disabled={!isComplete} isBusy={isBusy}>
            {t('interaction.answer')}
          </Button>
        </>
      }
    >
      {questions.map((question, index) => (
        <QuestionField
          key={question.questionId}
          ref={index === 0 ? firstQuestion : undefined}
          question={question}
          answer={answerTo(question)}
          onChange={(answer) => {
            if (autoSelectDeadlineAt !== undefined && !keepOpen.isPending) {
              keepOpen.mutate({ toolUseId });
            }
            setAnswers({ ...answers, [question.responseKey]: answer });
          }}
        />
      ))}
    </InteractionFrame>
  );
}

/** Takes whoever writes nothing at the moment to the first answer. */
function useFocusWhenIdle(): RefObject<HTMLFieldSetElement | null> {
  const { composer } = useConversationPlace();
  const question = useRef<HTMLFieldSetElement>(null);
  useEffect(() => {
    const { activeElement, body } = document;
    const isIdle = activeElement === composer.current && composer.current?.value === '';
    if (isIdle || activeElement === body) question.current?.querySelector('input')?.focus();
  }, [composer]);
  return question;
}

function valuesOf({ chosen, own }: Answer): string[] {
  return own.trim() ? [...chosen, own.trim()] : [...chosen];
}

interface QuestionFieldProps {
  ref: Ref<HTMLFieldSetElement> | undefined;
  question: InteractionQuestion;
  answer: Answer;
  onChange: (answer: Answer) => void;
}

function QuestionField({ ref, question, answer, onChange }: QuestionFieldProps) {
  const { questionId, question: text, options, multiSelect } = question;
  const toggle = (label: string): void => {
    const isChosen = answer.chosen.includes(label);
    if (!multiSelect) return onChange({ chosen: [label], own: '' });
    const others = answer.chosen.filter((other) => other !== label);
    onChange({ ...answer, chosen: isChosen ? others : [...others, label] });
  };
  return (
    <fieldset ref={ref} className="min-w-0">
      <legend className="selectable mb-2">{text}</legend>
      <div className="flex flex-col gap-1.5">
        {options.map(({ label, description }) => (
          <label
            key={label}
            className="flex cursor-pointer gap-2.5 rounded-control border border-line px-3 py-2 transition-colors hover:border-line-strong has-checked:border-accent has-checked:bg-accent-soft has-focus-visible:outline-2 has-focus-visible:outline-accent"
          >
            <input
              type={multiSelect ? 'checkbox' : 'radio'}
              name={questionId}
              checked={answer.chosen.includes(label)}
              onChange={() => toggle(label)}
              className="mt-0.5 size-4 shrink-0 accent-accent outline-none"
            />
            <span>
              <span className="block">{label}</span>
              {description && <span className="block text-small text-muted">{description}</span>}
            </span>
          </label>
        ))}
        <input
          aria-label={t('interaction.ownAnswer')}
          placeholder={t('interaction.ownAnswer')}
          value={answer.own}
          onChange={({ target }) =>
            onChange({ chosen: multiSelect ? answer.chosen : [], own: target.value })
          }
          className="h-9 rounded-control border border-line bg-transparent px-3 transition-colors hover:border-line-strong focus:border-accent focus:outline-none"
        />
      </div>
    </fieldset>
  );
}

/** Without an answer, the recommended ones are taken. */
function Countdown({ deadline }: { deadline: number }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <span className="flex-1 px-1 text-small text-muted">
      {t('interaction.autoAnswer', { time: formatDuration(deadline - now) })}
    </span>
  );
}
