import { Emitter } from '#shared/async/emitter.ts';
import type { GuestQuestion } from '#shared/guest-view.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { Credentials } from './navigation-guard.ts';
import type { GuestTarget } from './target.ts';

interface DialogOpening {
  url: string;
  message: string;
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  defaultPrompt?: string;
}

export interface Answer {
  isAccepted: boolean;
  text?: string;
  password?: string;
}

let lastId = 0;

/** Keeps what a site asks until the user answers, one question at a time. */
export class GuestQuestions {
  readonly #changed = new Emitter();
  readonly #leaveAnswered = new Emitter<{ hasLeft: boolean }>();
  readonly #waiting: { question: GuestQuestion; settle: (answer: Answer) => void }[] = [];
  /** True while nobody could answer whether to leave a page, so that it is left. */
  mustLeave = true;
  /** True while the application only tries to close the page, which may keep itself open. */
  mayObject = false;

  readonly onChanged = this.#changed.on;
  readonly onLeaveAnswered = this.#leaveAnswered.on;

  get current(): GuestQuestion | null {
    return this.#waiting[0]?.question ?? null;
  }

  watch(target: GuestTarget): void {
    target.on<DialogOpening>('Page.javascriptDialogOpening', (opening) => {
      void this.#answerDialog(target, opening);
    });
    // The browser closes a dialog by itself when its page goes away.
    target.on('Page.javascriptDialogClosed', () => this.dismiss());
  }

  /** Asks whether to send a form again. Returns false if nobody can answer. */
  async askResend(address: string): Promise<boolean> {
    if (this.mustLeave || this.#waiting.some(({ question }) => question.kind === 'resend')) {
      return false;
    }
    return (await this.#ask('resend', address, '')).isAccepted;
  }

  async askLogin(site: string, realm: string): Promise<Credentials | null> {
    const { isAccepted, text = '', password = '' } = await this.#ask('login', site, realm);
    return isAccepted ? { username: text, password } : null;
  }

  answer(id: number, answer: Answer): void {
    if (this.current?.id !== id) return;
    const [asked] = this.#waiting.splice(0, 1);
    asked!.settle(answer);
    this.#changed.emit();
  }

  /** Gives up on all questions, because their page is gone. */
  dismiss(): void {
    const waiting = this.#waiting.splice(0);
    for (const { settle } of waiting) settle({ isAccepted: false });
    if (waiting.length > 0) this.#changed.emit();
  }

  async #answerDialog(target: GuestTarget, opening: DialogOpening): Promise<void> {
    const { type, url, message, defaultPrompt } = opening;
    const isLeave = type === 'beforeunload';
    const answer =
      isLeave && (this.mustLeave || this.mayObject)
        ? { isAccepted: !this.mayObject }
        : await this.#ask(isLeave ? 'leave' : type, url, message, defaultPrompt);
    const reply = { accept: answer.isAccepted, promptText: answer.text };
    await target.send('Page.handleJavaScriptDialog', reply).catch(ignoreGone);
    if (isLeave) this.#leaveAnswered.emit({ hasLeft: answer.isAccepted });
  }

  #ask(
    kind: GuestQuestion['kind'],
    address: string,
    text: string,
    suggestion = '',
  ): Promise<Answer> {
    const site = URL.parse(address)?.host || address;
    return new Promise((settle) => {
      const question = { id: ++lastId, kind, site, text, suggestion };
      this.#waiting.push({ question, settle });
      this.#changed.emit();
    });
  }
}
