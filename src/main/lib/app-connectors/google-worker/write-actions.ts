import {
  createCalendarEvent,
  deleteCalendarEvent,
  respondToCalendarEvent,
  updateCalendarEvent,
} from './calendar/change-events.ts';
import { importDriveFile, uploadDriveFile } from './drive/upload.ts';
import type { GoogleApi } from './google-api.ts';
import { forwardEmails, sendDraft, sendEmail } from './mail/send-mail.ts';
import { duplicateSheet } from './sheets/spreadsheets.ts';
import { createPresentationFromTemplate } from './slides/presentations.ts';

const writeActions = {
  'gmail.send_email': sendEmail,
  'gmail.send_draft': sendDraft,
  'gmail.forward_emails': forwardEmails,
  'calendar.create_event': createCalendarEvent,
  'calendar.update_event': updateCalendarEvent,
  'calendar.delete_event': deleteCalendarEvent,
  'calendar.respond_event': respondToCalendarEvent,
  'drive.upload_file': uploadDriveFile,
  'drive.import_document': (google, input) => importDriveFile(google, 'document', input),
  'drive.import_spreadsheet': (google, input) => importDriveFile(google, 'spreadsheet', input),
  'drive.duplicate_sheet': duplicateSheet,
  'drive.import_presentation': (google, input) => importDriveFile(google, 'presentation', input),
  'drive.create_presentation': createPresentationFromTemplate,
} satisfies Record<string, (google: GoogleApi, input: never) => Promise<string>>;

/** Carries out an action that other people notice or that adds files. Throws before anything else if signed out. */
export async function executeGoogleWriteAction(
  google: GoogleApi,
  type: string,
  parameters: object,
): Promise<string> {
  google.log.info('Executing Google write action', { type });
  await google.assertSignedIn();
  if (!Object.hasOwn(writeActions, type)) {
    throw new Error(`Unknown Google write action type: ${type}`);
  }
  const action = writeActions[type as keyof typeof writeActions] as (
    google: GoogleApi,
    input: object,
  ) => Promise<string>;
  return action(google, parameters);
}
