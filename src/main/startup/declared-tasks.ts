/** The areas that declare their start-up tasks themselves, one line each. */
export { startupTasks as pages } from '#main/lib/pages/startup.ts';
