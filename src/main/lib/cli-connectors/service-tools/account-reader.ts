import { waitAtMost } from '#shared/async/deadline.ts';

type Account = { name?: string } | undefined;

interface Reading {
  answer: Promise<Account>;
  settled: Promise<void>;
  isSettled: boolean;
  /** True if somebody did not wait for the answer. */
  isLate: boolean;
}

/** Whoever did not wait for an answer asks again within this time. */
const lateAnswerMs = 5000;

/** Reads which account a tool is signed in with. Some tools ask their service, which can take long. */
export class AccountReader {
  readonly #readAccount: () => Promise<Account>;
  readonly #onLateAnswer: () => void;
  #reading: Reading | undefined;
  #known: Account;

  constructor(readAccount: () => Promise<Account>, onLateAnswer: () => void) {
    this.#readAccount = readAccount;
    this.#onLateAnswer = onLateAnswer;
  }

  /** Returns the last known account, or "unknown", if the tool has not answered in time. */
  async read(patienceMs?: number): Promise<Account | 'unknown'> {
    const reading = (this.#reading ??= this.#start());
    if (patienceMs === undefined) return reading.answer;
    await waitAtMost(patienceMs, reading.settled);
    if (reading.isSettled) return reading.answer;
    reading.isLate = true;
    return this.#known ?? 'unknown';
  }

  /** Call it when the account may have changed. */
  forget(): void {
    this.#reading = undefined;
    this.#known = undefined;
  }

  #start(): Reading {
    const answer = this.#readAccount();
    const end = (account: Account): void => {
      reading.isSettled = true;
      if (this.#reading !== reading) return;
      this.#known = account;
      const drop = (): void => {
        if (this.#reading === reading) this.#reading = undefined;
      };
      if (!reading.isLate) return drop();
      setTimeout(drop, lateAnswerMs).unref();
      this.#onLateAnswer();
    };
    const settled = answer.then(end, () => end(undefined));
    const reading: Reading = { answer, settled, isSettled: false, isLate: false };
    return reading;
  }
}
