import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('at-work', async () => {
  await import('./journeys/at-work.ts');
});
describe('crash-report', async () => {
  await import('./journeys/crash-report.ts');
});
describe('feedback', async () => {
  await import('./journeys/feedback.ts');
});
// It switches the sandbox on for the whole device.
describe('auto-review', async () => {
  await import('./journeys/auto-review.ts');
});
