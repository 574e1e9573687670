import { useMutation } from '@tanstack/react-query';
import { MessageCircleQuestionMark } from 'lucide-react';
import {
  type KeyboardEvent,
  type Ref,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import * as z from 'zod';
import { Button } from '#renderer/platform/design/button.tsx';
import { formatDuration } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import type {
  InteractionQuestion,
  InteractionResponse,
} from '#shared/chat-session/interactions.ts';
import { useConversationContext, useKeptTextOwner } from '../conversation/use-conversation.ts';
import {
  InteractionFrame,
  type InteractionCardProps,
} from '#renderer/platform/workbench/interaction-card.tsx';
import { useHasDraft, useTypedReply } from './typed-reply.ts';

const answerSchema = z.object({
  chosen: z.array(z.string()),
  /** The free-text answer. */
  own: z.string(),
});
const answersSchema = z.record(z.string(), answerSchema);

type Answer = z.infer<typeof answerSchema>;

const noAnswer: Answer = { chosen: [], own: '' };

/** Shows the agent's questions and collects the answers. */
export function QuestionCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const {
    interactionKey: toolUseId,
    toolInput,
    questions = [],
    autoSelectDeadlineAt,
  } = interaction;
  const [answers = {}, setAnswers] = useKeptAnswers(toolUseId);
  const answerTo = ({ responseKey }: InteractionQuestion) => answers[responseKey] ?? noAnswer;
  const { source } = useConversationContext();
  const { mutate: stopCountdown } = useMutation({
    mutationFn: async (open: { toolUseId: string }) => source.interactions?.stopCountdown(open),
  });
  const firstQuestion = useFocusWhenIdle();
  const isComplete = questions.every((question) => valuesOf(answerTo(question)).length > 0);

  const toResponse = (typed = ''): InteractionResponse => {
    // Typed text answers every open question. If none is open, it adds to the last answer.
    const given = questions.map((question, index) => {
      const values = valuesOf(answerTo(question));
      const takesTyped = isComplete ? index === questions.length - 1 : values.length === 0;
      if (typed && takesTyped) values.push(typed);
      return [question.responseKey, question.multiSelect ? values : values.join('; ')];
    });
    const updatedInput = { ...toolInput, answers: Object.fromEntries(given) as unknown };
    return { kind: 'approval', toolUseId, approved: true, updatedInput };
  };
  const skipped: InteractionResponse = { kind: 'approval', toolUseId, approved: false };
  useTypedReply((typed) => (typed || isComplete ? toResponse(typed) : skipped));

  // The countdown must not answer for a user who has begun to.
  const isAnswering = useHasDraft() || Object.keys(answers).length > 0;
  const mustStopCountdown = isAnswering && autoSelectDeadlineAt !== undefined;
  useEffect(() => {
    if (mustStopCountdown) stopCountdown({ toolUseId });
  }, [mustStopCountdown, stopCountdown, toolUseId]);

  return (
    <InteractionFrame
      icon={MessageCircleQuestionMark}
      title={t('interaction.question')}
      count={count}
      onSubmit={() => onRespond(toResponse())}
      footer={
        <>
          {autoSelectDeadlineAt !== undefined && <Countdown deadline={autoSelectDeadlineAt} />}
          <Button kind="quiet" onClick={() => onRespond(skipped)}>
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
          onChange={(answer) => setAnswers({ ...answers, [question.responseKey]: answer })}
        />
      ))}
    </InteractionFrame>
  );
}

/** Keeps the answers until the question has been settled, here or elsewhere. */
function useKeptAnswers(interactionKey: string) {
  const { conversation } = useConversationContext();
  const subChatId = useKeptTextOwner();
  const name = `answers:${interactionKey}`;
  const [answers, setAnswers] = useKeptText({ name, schema: answersSchema, subChatId });
  const forgetIfSettled = useEffectEvent(() => {
    const { interactions } = conversation.getState();
    if (!interactions.some((open) => open.interactionKey === interactionKey)) setAnswers(undefined);
  });
  useEffect(() => () => forgetIfSettled(), []);
  return [answers, setAnswers] as const;
}

/** Focuses the first option, unless the user is typing or working elsewhere. */
function useFocusWhenIdle(): RefObject<HTMLFieldSetElement | null> {
  const { composer } = useConversationContext();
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
  const { composer } = useConversationContext();
  // The card takes the focus when it appears, so typing on an option continues in the message box.
  const redirectTyping = ({ key, ctrlKey, metaKey }: KeyboardEvent): void => {
    if (/^\S$/u.test(key) && !ctrlKey && !metaKey) composer.current?.focus();
  };
  const toggle = (label: string): void => {
    const isChosen = answer.chosen.includes(label);
    if (!multiSelect) return onChange({ ...answer, chosen: [label] });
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
              onKeyDown={redirectTyping}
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

/** Shows the time until the recommended answers are used. */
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
