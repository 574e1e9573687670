import { startApplication } from './entry-app.ts';

// The only module that acts when it is loaded. A process in another role than the application turns off here.
await startApplication();
