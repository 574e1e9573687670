import { startMain } from './main.ts';

try {
  await startMain();
} catch (error) {
  console.error('The application could not start:', error);
  process.exit(1);
}
