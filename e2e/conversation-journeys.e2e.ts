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
