import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { QueuedMessageUpdate, TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { nameOfQueuedEdit } from '#shared/chats/kept-texts.ts';
import { hasKeptText, removeKeptText } from '../drafts/kept-texts.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { bumpQueueVersion } from './queue-record.ts';
import { changeTurnInput, readTurnInput } from './turn-input-rows.ts';
import {
  describeParams,
  EDITABLE_QUEUE_STATES,
  readContent,
  replaceEditablePrompt,
  toQueueItem,
  type TurnInputParams,
  type TurnInputRow,
} from './turn-input.ts';

interface EditLock {
  id: string;
  /** The page that holds the lock. It is absent when the main process holds it. */
  pageId: string | undefined;
  /** The lock ends with this activation, because nobody can release it after a sign-out. */
  activationId: string;
}

/** Edits queued inputs, one at a time in each conversation. The inputs behind an edited one wait. */
export class QueuedEdits {
  readonly #locks = new Map<string, EditLock>();

  /** Locks an input for one editor, which also holds back the inputs behind it. */
  begin(subChatId: string, inputId: string, pageId?: string): boolean {
    return identityTransaction(() => {
      const row = readTurnInput(inputId, subChatId);
      const lock = this.#findLock(subChatId);
      if (lock) return lock.id === inputId && lock.pageId === pageId;
      if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return false;
      assertFirstTurnConfirmed(row);
      bumpQueueVersion(subChatId);
      const { activationId } = requireChatIdentityScope();
      this.#locks.set(subChatId, { id: inputId, pageId, activationId });
      return true;
    });
  }

  cancel(subChatId: string, inputId: string): boolean {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      if (this.#findLock(subChatId)?.id !== inputId) return false;
      bumpQueueVersion(subChatId);
      return this.#locks.delete(subChatId);
    });
  }

  /** Stores an input's edited text and parts, and releases its edit lock. */
  save(edited: QueuedMessageUpdate): TurnInputQueueItem | undefined {
    const { subChatId, id, prompt } = edited;
    return identityTransaction(() => {
      const row = readTurnInput(id, subChatId);
      if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return undefined;
      const content = readContent(row);
      const oldParts = content.params.userMessageParts;
      const userMessageParts =
        edited.userMessageParts ?? (oldParts && replaceEditablePrompt(oldParts, prompt));
      const params: TurnInputParams = { ...content.params, prompt, userMessageParts };
      const next = changeTurnInput(row, {
        content: JSON.stringify({ ...content, params }),
        ...describeParams(params),
      });
      bumpQueueVersion(subChatId);
      removeKeptText(nameOfQueuedEdit(id));
      if (this.isLocked(row)) this.#locks.delete(subChatId);
      return toQueueItem(next);
    });
  }

  /** Returns whether the input waits for an edit, which may have been interrupted and not yet saved or cancelled. */
  isHeld(row: TurnInputRow): boolean {
    return this.isLocked(row) || hasKeptText(nameOfQueuedEdit(row.id));
  }

  isLocked({ id, subChatId }: TurnInputRow): boolean {
    return this.#findLock(subChatId)?.id === id;
  }

  /** Ends an edit, because its input is gone. */
  end(subChatId: string): void {
    this.#locks.delete(subChatId);
  }

  #findLock(subChatId: string): EditLock | undefined {
    const lock = this.#locks.get(subChatId);
    return lock?.activationId === requireChatIdentityScope().activationId ? lock : undefined;
  }
}

/** Throws for a first message whose outcome is unknown, because resending it could repeat the agent's work. */
function assertFirstTurnConfirmed({ errorCode }: TurnInputRow): void {
  if (errorCode !== 'first_turn_stop_unconfirmed') return;
  throw new AgentCapabilityError(
    'CAPABILITY_UNAVAILABLE',
    'First turn outcome is unconfirmed; check the conversation before sending again',
  );
}
