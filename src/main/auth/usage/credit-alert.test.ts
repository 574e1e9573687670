import { expect, it } from 'vitest';
import {
  CREDIT_ALERT_COOLDOWN_MS as cooldown,
  CREDIT_ALERT_RECOVERY_MS as recovery,
  CreditAlertState,
} from './credit-alert.ts';

it('warns once, and again only after a recovery and the cooldown or a new threshold', () => {
  const state = new CreditAlertState();
  const steps: [remaining: number, at: number, isWarned: boolean, threshold?: number][] = [
    [100, 0, false],
    [40, 1, true],
    [30, 2, false],
    [Number.NaN, 3, false],
    [60, cooldown, false],
    [40, cooldown + 2, false],
    [60, cooldown + 3, false],
    [60, cooldown + 3 + recovery, false],
    [40, cooldown + 4 + recovery, true],
    [40, cooldown + 5 + recovery, true, 45],
  ];
  const warnings = steps.map(([remaining, observedAt, , creditThreshold = 50]) =>
    state.observe(
      { status: 'available', remaining, scope: 'ann', observedAt },
      { creditEnabled: true, creditThreshold },
    ),
  );
  expect(warnings).toEqual(steps.map(([, , isWarned]) => isWarned));
});
