/** Accompanies the message of a scheduled run, both the first time and in a replay. */
export const scheduledRunReminder =
  'This message comes from a scheduled task, and the user may be away. Do the work now, make reasonable ' +
  'assumptions instead of asking questions, and end with a short report. The next run knows only this report: ' +
  'to find out what is new, it needs the names of what you have seen. Do not schedule further tasks.';
