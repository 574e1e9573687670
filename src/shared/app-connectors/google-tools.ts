import type { ConnectorTool, SubConnectorTools } from './connector-tools.ts';

const read = { effect: 'read' } as const;
const write = { effect: 'write' } as const;
const send = { effect: 'send' } as const;
const invite = { effect: 'send', isEditWithoutRecipients: true } as const;
const remove = { effect: 'delete' } as const;
const share = { effect: 'share' } as const;
const edit = { effect: 'edit' } as const;

/** The sub-connectors of the Google connector in the order in which they are shown, with the tools of each. */
export const googleSubConnectors = {
  google_gmail: {
    gmail_search: read,
    gmail_read_message: read,
    gmail_read_messages: read,
    gmail_read_thread: read,
    gmail_read_threads: read,
    gmail_list_attachments: read,
    gmail_download_attachment: read,
    gmail_list_drafts: read,
    gmail_create_draft: { effect: 'write', localFiles: ['attachments'] },
    gmail_update_draft: { effect: 'write', localFiles: ['attachments'] },
    gmail_delete_draft: remove,
    gmail_send_draft: send,
    gmail_send_email: { effect: 'send', localFiles: ['attachments'] },
    gmail_reply: { effect: 'send', localFiles: ['attachments'] },
    gmail_forward: send,
    gmail_list_labels: read,
    gmail_create_label: write,
    gmail_change_labels: write,
    gmail_mark: write,
    gmail_archive: write,
    gmail_trash: remove,
  },
  google_calendar: {
    calendar_list_calendars: read,
    calendar_list_today: read,
    calendar_search_events: read,
    calendar_get_event: read,
    calendar_get_events: read,
    calendar_find_free_time: read,
    calendar_create_event: invite,
    calendar_update_event: invite,
    calendar_respond_event: send,
    calendar_delete_event: remove,
  },
  google_drive: {
    drive_search: read,
    drive_list_recent: read,
    drive_list_folder: read,
    drive_get_file: read,
    drive_read_file: read,
    drive_download_file: read,
    drive_get_profile: read,
    drive_list_comments: read,
    drive_list_access: read,
    drive_upload_file: { effect: 'write', localFiles: ['file_path'] },
    drive_create_folder: edit,
    drive_copy_file: edit,
    drive_move_file: edit,
    drive_rename_file: edit,
    drive_trash_file: remove,
    drive_add_comment: send,
    drive_share_file: share,
    drive_remove_access: share,
  },
  google_docs: {
    docs_read: read,
    docs_read_tables: read,
    docs_find_text: read,
    docs_get_paragraph: read,
    docs_create: write,
    docs_import: { effect: 'write', localFiles: ['source_file'] },
    docs_insert_text: edit,
    docs_replace_text: edit,
  },
  google_sheets: {
    sheets_get_info: read,
    sheets_read: read,
    sheets_read_cells: read,
    sheets_create: edit,
    sheets_import: { effect: 'write', localFiles: ['source_file'] },
    sheets_write: edit,
    sheets_append: edit,
    sheets_add_sheet: edit,
    sheets_duplicate_sheet: edit,
  },
  google_slides: {
    slides_read: read,
    slides_read_text: read,
    slides_read_tables: read,
    slides_get_slide: read,
    slides_get_thumbnail: read,
    slides_create: write,
    slides_import: { effect: 'write', localFiles: ['source_file'] },
    slides_add_slide: edit,
    slides_replace_text: edit,
  },
} as const satisfies SubConnectorTools;

export type GoogleSubConnectorId = keyof typeof googleSubConnectors;

const tools = new Map<string, ConnectorTool>(
  Object.values(googleSubConnectors).flatMap((group) => Object.entries(group)),
);

export function findGoogleTool(name: string): ConnectorTool | undefined {
  return tools.get(name);
}

/** What the user grants at sign-in. The scope of Drive covers documents, spreadsheets and presentations. */
export const googleScopes: readonly string[] = [
  'openid',
  'https://www.googleapis.com/auth/userinfo.email',
  'https://www.googleapis.com/auth/userinfo.profile',
  'https://www.googleapis.com/auth/gmail.modify',
  'https://www.googleapis.com/auth/calendar',
  'https://www.googleapis.com/auth/drive',
];
