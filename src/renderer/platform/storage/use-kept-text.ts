import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react';
import * as z from 'zod/mini';
import { onPrivateChanged, peekPrivate, savePrivate, writePrivate } from './private-storage.ts';

interface KeptTextOptions<Value> {
  /** Tells the text apart from all others, also those of other tasks: "answer:" and the question's id. */
  name: string;
  schema: z.core.$ZodType<Value>;
  /** The conversation with which the text is deleted. */
  subChatId?: string;
}

/**
 * Returns what the user has typed, or undefined, and its setter. Unlike a component's state, it outlasts a look at
 * another task, a restart and a crash. Set it to undefined once the text has been sent or saved.
 */
export function useKeptText<Value>({ name, schema, subChatId }: KeptTextOptions<Value>) {
  const stored = useSyncExternalStore(onPrivateChanged, () => peekPrivate(name));
  const value = useMemo(() => z.safeParse(schema, stored).data, [stored, schema]);
  const keep = useCallback(
    (next: Value | undefined): void => writePrivate(name, next, subChatId),
    [name, subChatId],
  );
  useEffect(() => savePrivate, []);
  return [value, keep] as const;
}
