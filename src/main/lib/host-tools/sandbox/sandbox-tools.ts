export const requestAccessToolName = 'sandbox_request_access';
export const hostShellToolName = 'host_shell';

/** Tells the agent the rules beforehand, so that it does not have to run into them. */
export const sandboxPrompt =
  "Your commands run in a sandbox. They can write only in the task's folders; keys and the application's data are " +
  'hidden. Keep files that you need later out of /tmp, and use run_in_background for long jobs: both /tmp and ' +
  "all processes end with the command. Install packages into the task's folder. For a path outside, call " +
  `${requestAccessToolName} right before the command.`;
