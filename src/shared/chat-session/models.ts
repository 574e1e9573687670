import * as z from 'zod';
import { subChatSchema } from './turn-queue.ts';

/** Another model for a conversation, from its next turn on. `targetModeKey` is the key of a `ListedModel`. */
export const modelSwitchSchema = subChatSchema.extend({ targetModeKey: z.string().min(1) });
