import * as z from 'zod';
import { subChatSchema } from './turn-queue.ts';

/** Switches a conversation's model from its next turn on. `targetModeKey` is the key of a `ListedModel`. */
export const modelSwitchSchema = subChatSchema.extend({ targetModeKey: z.string().min(1) });
