import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { listHostSkillCatalog } from '../skills/host-skill-catalog.ts';
import { getSkillService } from '../skill-management/skill-service.ts';
import {
  type CreationInput,
  createSkillId,
  parseSkillCreationRequestPart,
  prepareSkillCreationAdmission,
} from './creation-admission.ts';

interface Deps {
  isCreateSkillEnabled: () => Promise<boolean>;
  log: CategoryLogger;
}

type CreationTurn = CreationInput & Pick<TurnInputParams, 'chatId' | 'subChatId'>;

/** Follows the turns in which the agent writes a new skill, from the user's request to their end. */
export class SkillCreationService {
  readonly #deps: Deps;
  /** Maps each conversation to the creation that its running turn works on. */
  readonly #active = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the input with its valid request noted in the message's metadata. Every accepted input passes here. */
  readonly accept = (params: TurnInputParams): TurnInputParams => {
    const request = parseSkillCreationRequestPart(params.userMessageParts);
    if (!request) return params;
    const { creationId, entrySource } = request;
    const skillCreation = { creationId, entrySource };
    return { ...params, userMessageMetadata: { ...params.userMessageMetadata, skillCreation } };
  };

  /** Marks the conversation as creating a skill, if its turn is admitted. Returns the id of the creation. */
  async activate(turn: CreationTurn): Promise<string | undefined> {
    const { isCreateSkillEnabled, log } = this.#deps;
    const { skillCreationAdmission: admission } = await prepareSkillCreationAdmission(
      turn,
      isCreateSkillEnabled,
    );
    if (!admission) return undefined;
    const request = parseSkillCreationRequestPart(turn.userMessageParts);
    const creationId = request?.creationId ?? randomUUID();
    this.#active.set(keyOf(turn.chatId, turn.subChatId), creationId);
    const entrySource = request?.entrySource ?? 'official_create_skill';
    log.info('Skill creation started', { creationId, admission, entrySource });
    return creationId;
  }

  getActiveId(chatId: string, subChatId: string): string | undefined {
    return this.#active.get(keyOf(chatId, subChatId));
  }

  /** Ends the creation of the conversation's turn. Does nothing if a later turn has started another one. */
  finishTurn(
    { chatId, subChatId }: Pick<CreationTurn, 'chatId' | 'subChatId'>,
    creationId: string,
    status: string,
  ): void {
    const key = keyOf(chatId, subChatId);
    if (this.#active.get(key) !== creationId) return;
    this.#active.delete(key);
    this.#deps.log.info('Skill creation ended', { creationId, status });
  }

  /** Called with each queued input that the user has cleared. */
  discardInput(
    { userMessageParts }: Pick<CreationTurn, 'userMessageParts'>,
    inputId: string,
    isBusy: boolean,
  ): void {
    const creationId = parseSkillCreationRequestPart(userMessageParts)?.creationId;
    if (!creationId) return;
    this.#deps.log.info('Skill creation request discarded', { creationId, inputId, isBusy });
  }
}

let service: SkillCreationService | undefined;

export function getSkillCreationService(): SkillCreationService {
  service ??= new SkillCreationService({
    isCreateSkillEnabled,
    log: createCategoryLogger('SkillCreation'),
  });
  return service;
}

async function isCreateSkillEnabled(): Promise<boolean> {
  const only = new Set([createSkillId]);
  return (await listHostSkillCatalog(await getSkillService().list(), () => only)).length > 0;
}

function keyOf(chatId: string, subChatId: string): string {
  return JSON.stringify([chatId, subChatId]);
}
