import type { ShownMessage } from '#main/lib/im-channels/slack/test/shown-messages.ts';
import { isUnasked, listQuestions, listWords } from './script.ts';
import type { StoredAnswer } from './stored-data.ts';

interface Question {
  text: string;
  /** The thread in which it was asked, or "direct". */
  place: string;
}

/** An answer that arrived this shortly before a crash may be reported as missing. */
const reportDelay = 1000;

/** Matches what the agent writes into Slack with what people have asked there. */
export class SlackReplies {
  readonly #questions: Question[] = [];
  /** When the whole answer to a question, or a notice, was first seen. */
  readonly #seenAt = new Map<string, number>();
  /** The answered questions and the notices of which the application may not know that they have arrived. */
  readonly #doubtful = new Set<string>();

  get count(): number {
    return this.#questions.length;
  }

  add(question: Question): void {
    this.#questions.push(question);
  }

  /** Returns the questions to which a whole answer has come, and the other messages that end a turn. */
  read(shown: readonly ShownMessage[]): { answered: string[]; notices: ShownMessage[] } {
    const ends = shown.filter(
      ({ text }) => !text.startsWith('Your message is waiting') && !isUnasked(text),
    );
    const isWhole = ({ text }: ShownMessage): boolean => !/(?:[\]”]\s*|🔧[^\n]*)$/.test(text);
    const answered = ends.filter(isWhole).flatMap(({ text }) => listQuestions(text).slice(0, 1));
    const notices = ends.filter(({ text }) => listQuestions(text).length === 0);
    for (const end of [...answered, ...notices.map(({ ts }) => ts)]) {
      if (!this.#seenAt.has(end)) this.#seenAt.set(end, Date.now());
    }
    return { answered, notices };
  }

  /** Nothing was stored since that time, so the application may not remember what has arrived. */
  noteUnstored(shown: readonly ShownMessage[], since: number): void {
    this.read(shown);
    for (const [end, seenAt] of this.#seenAt) {
      if (seenAt > since - reportDelay) this.#doubtful.add(end);
    }
  }

  /** Throws if a message answers nothing that was asked in its place, answers it again, or has other words. */
  check(shown: readonly ShownMessage[], answers: readonly StoredAnswer[], endedAt: number): void {
    this.noteUnstored(shown, endedAt);
    const { answered } = this.read(shown);
    const seen = new Set<string>();
    for (const message of shown) {
      const [question, ...others] = new Set(listQuestions(message.text));
      if (question === undefined) continue;
      const isAskedHere = this.#questions.some(
        ({ text, place }) => text === question && place === placeOf(message),
      );
      if (!isAskedHere || others.length > 0) {
        throw new Error(
          `Slack shows this in ${placeOf(message)}, where it was not asked for:\n${message.text}`,
        );
      }
      if (seen.has(question)) throw new Error(`Slack shows two answers to “${question}”`);
      seen.add(question);
      const stored = answers.find(({ request }) => request === question);
      const isComplete = stored?.status === 'completed' && answered.includes(question);
      if (isComplete && listWords(stored.text) !== listWords(message.text)) {
        throw new Error(
          `Slack shows another answer to “${question}”:\n${message.text}\n${stored.text}`,
        );
      }
    }
  }

  /** Throws unless each question has its answer or, if that was cut off, a notice that says so. */
  checkAll(shown: readonly ShownMessage[], answers: readonly StoredAnswer[]): void {
    const completed = answers.filter(({ status }) => status === 'completed');
    const cutUnasked = answers.filter(
      ({ status, text }) => status !== 'completed' && isUnasked(text),
    );
    for (const place of new Set(this.#questions.map((question) => question.place))) {
      const here = shown.filter((message) => placeOf(message) === place);
      const { answered, notices } = this.read(here);
      const asked = this.#questions.filter((question) => question.place === place);
      const open = asked
        .map(({ text }) => text)
        .filter(
          (text) => !answered.includes(text) || !completed.some(({ request }) => request === text),
        );
      const doubtful = asked.filter(({ text }) => this.#doubtful.has(text) && !open.includes(text));
      const repeated = notices.filter(({ ts }) => this.#doubtful.has(ts));
      const most = open.length + doubtful.length + repeated.length + cutUnasked.length;
      if (notices.length < open.length || notices.length > most) {
        const list = open.map((text) => `“${text}”`).join(', ');
        throw new Error(
          `Slack (${place}): ${open.length} questions got no whole answer (${list}), but ${notices.length} notices say so:\n${notices.map(({ text }) => text).join('\n')}`,
        );
      }
    }
  }
}

function placeOf({ thread, channel }: ShownMessage): string {
  return thread ?? (channel.startsWith('D') ? 'direct' : channel);
}
