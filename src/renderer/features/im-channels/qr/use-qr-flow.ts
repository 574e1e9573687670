import { useEffect, useEffectEvent, useState } from 'react';
import { followQrFlow, type QrFlow, type QrStep } from './qr-flow.ts';

/** Runs a sign-in by QR code while the component is mounted. `restart` begins anew with another code. */
export function useQrFlow<Code, Answer extends string>(
  flow: QrFlow<Code, Answer>,
): QrStep<Code, Answer> & { restart: () => void } {
  const [attempt, setAttempt] = useState(0);
  const [step, setStep] = useState<QrStep<Code, Answer>>({ state: 'loading' });
  // The user can change settings that the question carries while the code is shown.
  const poll = useEffectEvent((code: Code) => flow.poll(code));
  const follow = useEffectEvent(async (signal: AbortSignal) => {
    const current = { ...flow, poll: (code: Code) => poll(code) };
    for await (const next of followQrFlow(current, signal)) if (!signal.aborted) setStep(next);
  });
  useEffect(() => {
    const run = new AbortController();
    void follow(run.signal);
    return () => run.abort();
  }, [attempt]);
  return { ...step, restart: () => setAttempt(attempt + 1) };
}
