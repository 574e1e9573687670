import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { CodedError } from '#shared/errors.ts';
import type { TurnExtensions } from './turn-extensions.ts';
import type { RunningTurn } from './running-turn.ts';
import type { RunningTurns } from './running-turns.ts';
import type { TurnDispatcher } from './turn-dispatcher.ts';

interface Deps {
  turns: RunningTurns;
  dispatcher: Pick<
    TurnDispatcher,
    'runSubChatSerial' | 'hasRunnableInput' | 'executeNow' | 'processNextInQueue'
  >;
  extensions: Pick<TurnExtensions, 'assertAllowed'>;
}

type ControlInput = Required<Pick<TurnInputParams, 'chatId' | 'subChatId' | 'controlAction'>>;

/** Runs commands such as a compaction, which occupy a conversation like a turn but add no user message. */
export class ControlTurns {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Holds an idle conversation for a control turn. Returns false if it is busy or held under another key. */
  reserveControlTurn(subChatId: string, key: string): Promise<boolean> {
    const { turns, dispatcher, extensions } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, () => {
      extensions.assertAllowed('runtime-control', subChatId);
      const heldKey = turns.getControlTurnKey(subChatId);
      if (heldKey !== undefined) return heldKey === key;
      if (!turns.isFree(subChatId) || dispatcher.hasRunnableInput(subChatId)) return false;
      turns.reserveControlTurn(subChatId, key);
      return true;
    });
  }

  /** Gives up a reservation and lets the queue continue. */
  releaseControlTurn(subChatId: string, key: string): void {
    const { turns, dispatcher } = this.#deps;
    if (turns.getControlTurnKey(subChatId) !== key) return;
    turns.releaseControlTurn(subChatId);
    dispatcher.processNextInQueue(subChatId);
  }

  /** Starts the reserved turn. Throws `SESSION_BUSY` unless the conversation is held under `key`. */
  startControlTurn(input: ControlInput, key: string): Promise<RunningTurn> {
    const { turns, dispatcher } = this.#deps;
    return dispatcher.runSubChatSerial(input.subChatId, () => {
      if (turns.getControlTurnKey(input.subChatId) !== key) throw new CodedError('SESSION_BUSY');
      turns.releaseControlTurn(input.subChatId);
      const turn = dispatcher.executeNow({
        ...input,
        userMessageId: randomUUID(),
        prompt: `/${input.controlAction}`,
        cwd: '',
        mode: 'agent',
        turnInputSource: 'desktop',
      });
      if (!turn) throw new CodedError('SESSION_BUSY');
      return turn;
    });
  }
}
