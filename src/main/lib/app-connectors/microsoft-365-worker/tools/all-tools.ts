import { changeCalendarTools } from '../calendar/change-calendar.ts';
import { readCalendarTools } from '../calendar/read-calendar.ts';
import { fileTools } from '../files/file-tools.ts';
import { sharePointTools } from '../files/sharepoint.ts';
import { mailTools, sharedMailboxTools } from '../mail/mail-tools.ts';
import { contactTools } from './contacts.ts';
import { directoryTools } from './directory.ts';
import { noteTools } from './notes.ts';
import { searchTools } from './search.ts';
import { teamsTools } from './teams.ts';
import { todoTools } from './todo.ts';
import type { Microsoft365Tool } from './tool.ts';

export const microsoft365Tools: readonly Microsoft365Tool[] = [
  ...mailTools,
  ...readCalendarTools,
  ...changeCalendarTools,
  ...contactTools,
  ...todoTools,
  ...noteTools,
  ...fileTools,
  ...sharePointTools,
  ...sharedMailboxTools,
  ...teamsTools,
  ...directoryTools,
  ...searchTools,
];
