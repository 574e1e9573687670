import { hashKey } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';

interface Subscribable<Input, Item> {
  subscribe(
    input: Input,
    handlers: { onData: (item: Item) => void; onError: (error: unknown) => void },
  ): { unsubscribe(): void };
}

/** Subscribes to a procedure of the main process while the component is mounted. */
export function useSubscription<Input, Item>(
  procedure: Subscribable<Input, Item>,
  input: Input,
  handlers: { onData: (item: Item) => void; onError?: (error: unknown) => void },
): void {
  const onData = useEffectEvent(handlers.onData);
  const onError = useEffectEvent((error: unknown) => handlers.onError?.(error));
  const subscribe = useEffectEvent(() => procedure.subscribe(input, { onData, onError }));
  const key = hashKey([input]);
  useEffect(() => {
    const subscription = subscribe();
    return () => subscription.unsubscribe();
  }, [key]);
}
