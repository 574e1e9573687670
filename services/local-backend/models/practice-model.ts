import { createTranslator } from '#shared/locale/translate.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import { readConversation } from './conversation.ts';
import type { ModelAnswerInput } from './model-answer.ts';
import { exercises, type Practice, quote } from './practice-exercises.ts';

/**
 * Returns the practice model's next answer. Like a real model it knows only the request, so it can continue
 * after tool calls, refusals and restarts.
 */
export function practiceAnswer(request: MessagesRequest): ModelAnswerInput {
  const conversation = readConversation(request);
  const { question, isFirst, outcomes } = conversation;
  if (isTitleRequest(request)) return { text: titleOf(question) };
  if (isSuggestionRequest(request)) return { text: '{"suggestion":null}' };
  // The practice model cannot judge an action, so it says nothing and the user is asked.
  if (isApprovalRequest(request)) return { text: ' ' };

  const language = /\p{Script=Han}/u.test(question) ? 'zh' : 'en';
  const practice: Practice = {
    ...conversation,
    text: createTranslator(language),
    resultFolder: resultFolderOf(request),
  };
  const failed = outcomes.find(({ isError }) => isError);
  if (failed?.text.startsWith('[interaction.user-rejected]')) {
    return { text: practice.text('practiceModel.refused') };
  }
  if (failed) {
    return { text: practice.text('practiceModel.toolFailed', { result: quote(failed.text) }) };
  }

  // A long message contains a keyword only by chance.
  const exercise = question.length < 200 && exercises.find(({ pattern }) => pattern.test(question));
  if (!exercise) {
    const asksForHelp = isFirst || /^(?:(?:hello|hi|hey|help)\b|你好|帮助)/i.test(question);
    if (!asksForHelp) return { text: practice.text('practiceModel.notUnderstood') };
    const connect = practice.text('practiceModel.connect');
    return { text: practice.text('practiceModel.introduction', { connect }) };
  }
  const answer = withOfferedNames(exercise.answer(practice), request);
  const missing = answer.toolCalls?.find(
    ({ name }) => !request.tools?.some((tool) => tool.name === name),
  );
  if (missing) return { text: practice.text('practiceModel.toolMissing', { tool: missing.name }) };
  if (!isFirst || answer.text === undefined) return answer;
  const note = `\n\n${practice.text('practiceModel.note')}`;
  const { text } = answer;
  return { ...answer, text: typeof text === 'string' ? text + note : [...text, note] };
}

/** Agents without a folder of the user's hand over only what lies in a certain one. */
function resultFolderOf({ system }: MessagesRequest): string {
  const [, name] = /into its folder \\"([\w-]+)\\"/.exec(JSON.stringify(system ?? '')) ?? [];
  return name ? `${name}/` : '';
}

/** Other engines get the same tools over MCP, and put the server's name in front of theirs. */
function withOfferedNames(
  answer: ModelAnswerInput,
  { tools = [] }: MessagesRequest,
): ModelAnswerInput {
  const names = tools.map(({ name }) => name);
  const offered = (name: string): string =>
    names.includes(name) ? name : (names.find((other) => other.endsWith(`_${name}`)) ?? name);
  const toolCalls = answer.toolCalls?.map((call) => ({ ...call, name: offered(call.name) }));
  return { ...answer, ...(toolCalls && { toolCalls }) };
}

/** Returns whether the application sends this request by itself, beside the turn's own. */
export function isSideRequest(request: MessagesRequest): boolean {
  return isTitleRequest(request) || isApprovalRequest(request) || isSuggestionRequest(request);
}

function isSuggestionRequest({ system, tools = [] }: MessagesRequest): boolean {
  return tools.length === 0 && JSON.stringify(system ?? '').includes("You predict the user's next");
}

/** Returns whether this is the review of an action or the explanation of a command. */
function isApprovalRequest({ system, tools = [] }: MessagesRequest): boolean {
  return (
    tools.length === 0 &&
    /You (?:review one action|explain a shell command)/.test(JSON.stringify(system ?? ''))
  );
}

/** Returns whether this is a title request, which the application sends without tools. */
function isTitleRequest({ system, tools = [] }: MessagesRequest): boolean {
  return tools.length === 0 && /\btitle\b|标题/i.test(JSON.stringify(system ?? ''));
}

function titleOf(description: string): string {
  const [firstLine = ''] = description.split('\n');
  const wholeWords = /^.{1,40}(?=\s|$)/u.exec(firstLine)?.[0];
  const title = wholeWords ?? Array.from(firstLine).slice(0, 40).join('');
  return title.replace(/(?<![\s,;:])[\s,;:]+$/, '').trim();
}
