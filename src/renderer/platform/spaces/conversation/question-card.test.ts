import { expect, it } from 'vitest';
import { type QuestionComponent, SCHEDULE_TOOL } from '#shared/spaces/question-card.ts';
import { readOpenQuestion, toInteraction, toReply } from './question-card.ts';
import { assistant, testMessage } from './test-space.ts';

function ask(components: QuestionComponent[]) {
  const surface = { version: 'v0.9', updateComponents: { surfaceId: 'ask', components } };
  const action = { submit_protocol: 'ask_human/v2', interaction: { output_id: 'output' } };
  const line = JSON.stringify({ a2ui: JSON.stringify(surface), action });
  const question = readOpenQuestion(
    testMessage({
      sender: assistant,
      contentType: 'text/agent',
      messageStatus: 'final',
      structuredContent: btoa(line),
    }),
  );
  return question!;
}

const format: QuestionComponent = {
  component: 'ChoicePicker',
  id: 'a',
  header: 'Format',
  label: 'Which formats?',
  variant: 'multipleSelection',
  allowsOther: true,
  options: [{ label: 'PDF', value: 'pdf', description: '' }],
  value: { '@path': '/formats' },
};
const title: QuestionComponent = {
  component: 'TextField',
  id: 'b',
  header: 'Title',
  label: 'Which title?',
  value: { '@path': '/title' },
};

it('asks the questions of a card, and answers them with the values of the options', () => {
  const question = ask([format, title]);
  const { kind, questions } = toInteraction(question, 'talk');
  expect(kind).toBe('question');
  expect(questions).toMatchObject([
    { question: 'Which formats?', responseKey: 'formats', multiSelect: true },
    { question: 'Which title?', responseKey: 'title', options: [] },
  ]);
  const answered = { kind: 'approval', toolUseId: 'output', approved: true } as const;
  const answers = { formats: ['PDF', 'Braille'], title: 'Plan' };
  expect(toReply(question, { ...answered, updatedInput: { answers } })).toEqual({
    kind: 'question',
    answers: [
      { questionId: 'formats', values: ['pdf', 'Braille'] },
      { questionId: 'title', values: ['Plan'] },
    ],
  });
  expect(toReply(question, { ...answered, approved: false })).toEqual({ kind: 'cancel' });
});

it('says what the assistant wants to have done later, and when', () => {
  const schedule = { kind: 'cron', expr: '0 9 * * 1-5' };
  const work = { name: 'News', instructions: 'Sum up the news', schedule };
  const question = ask([
    { component: 'Text', id: 'title', text: SCHEDULE_TOOL },
    { component: 'Text', id: 'description', text: JSON.stringify(work) },
  ]);
  expect(toInteraction(question, 'talk')).toMatchObject({
    surfaceDetails: {
      title: 'Create the scheduled task “News”?',
      subject: 'Sum up the news',
      details: [{ name: 'When', value: expect.stringContaining('Monday to Friday at') }],
      summary: expect.stringContaining('without access to your files'),
    },
  });
});

it('approves and refuses with the replies that the card brings', () => {
  const button = (id: 'allow' | 'deny', optionId: string): QuestionComponent => {
    const result = { outcome: { outcome: 'selected', optionId } };
    const message = JSON.stringify({ jsonrpc: '2.0', id: 1, result });
    return { component: 'Button', id, action: { event: { name: 'reply', context: { message } } } };
  };
  const question = ask([
    { component: 'Text', id: 'title', text: 'SandboxNetworkAccess' },
    { component: 'Text', id: 'description', text: 'example.com' },
    button('allow', 'once'),
    button('deny', 'no'),
  ]);
  expect(toInteraction(question, 'talk')).toMatchObject({
    kind: 'confirmation',
    surfaceDetails: { title: 'Open a website', subject: 'example.com' },
  });
  const response = { kind: 'approval', toolUseId: 'output' } as const;
  const replyTo = (approved: boolean) => toReply(question, { ...response, approved });
  expect(replyTo(true)).toEqual({ kind: 'select', optionId: 'once' });
  expect(replyTo(false)).toEqual({ kind: 'select', optionId: 'no' });
  const objection = { ...response, approved: false, message: 'Ask me later' };
  expect(toReply(question, objection)).toMatchObject({ optionId: 'no', text: 'Ask me later' });
});
