import * as z from 'zod/mini';
import { storedAtom } from '../storage/page-storage.ts';

/** Whether a sound tells the user that a task in the background has ended or waits. */
export const soundNotificationsEnabledAtom = storedAtom('sound-notifications', z.boolean(), false);
