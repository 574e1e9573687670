import type { ConnectorTool, SubConnectorTools } from './connector-tools.ts';

const read = { effect: 'read' } as const;
const write = { effect: 'write' } as const;
const send = { effect: 'send' } as const;
const invite = { effect: 'send', isEditWithoutRecipients: true } as const;
const remove = { effect: 'delete' } as const;
const share = { effect: 'share' } as const;
const edit = { effect: 'edit' } as const;
/** The pictures of a letter in HTML tell their sites that it was opened, and what their addresses hold. */
const draft = { effect: 'edit', localFiles: ['attachments'] } as const;
const sendWithAttachments = { effect: 'send', localFiles: ['attachments'] } as const;
const saveAttachments = { effect: 'read', localTargets: ['output_dir'] } as const;
const download = { effect: 'read', localTargets: ['local_path', 'output_dir'] } as const;
const upload = { effect: 'write', localFiles: ['file_path'] } as const;

/** The sub-connectors of the Microsoft 365 connector in the order in which they are shown, with the tools of each. */
export const microsoft365SubConnectors = {
  ms_mail: {
    ms_mail_search: read,
    ms_mail_read: read,
    ms_mail_read_conversation: read,
    ms_mail_save_attachments: saveAttachments,
    ms_mail_list_folders: read,
    ms_mail_create_draft: draft,
    ms_mail_draft_reply: draft,
    ms_mail_draft_forward: draft,
    ms_mail_update_draft: draft,
    ms_mail_send_draft: send,
    ms_mail_send: sendWithAttachments,
    ms_mail_reply: sendWithAttachments,
    ms_mail_forward: sendWithAttachments,
    ms_mail_mark: write,
    ms_mail_move: write,
    ms_mail_create_folder: write,
    ms_mail_delete: remove,
    ms_mail_get_automatic_reply: read,
    ms_mail_set_automatic_reply: send,
  },
  ms_calendar: {
    ms_calendar_list_calendars: read,
    ms_calendar_list_events: read,
    ms_calendar_get_event: read,
    ms_calendar_find_time: read,
    ms_calendar_create_event: invite,
    ms_calendar_update_event: invite,
    ms_calendar_respond: send,
    ms_calendar_delete_event: remove,
  },
  ms_contacts: {
    ms_contacts_search: read,
    ms_contacts_get: read,
    ms_contacts_create: write,
    ms_contacts_update: write,
    ms_contacts_delete: remove,
  },
  ms_todo: {
    ms_todo_list_lists: read,
    ms_todo_list_tasks: read,
    ms_todo_create_list: write,
    ms_todo_create_task: edit,
    ms_todo_update_task: edit,
    ms_todo_delete_task: remove,
  },
  ms_notes: {
    ms_notes_list_notebooks: read,
    ms_notes_list_pages: read,
    ms_notes_read_page: read,
    ms_notes_create_page: edit,
    ms_notes_append_to_page: edit,
    ms_notes_delete_page: remove,
  },
  ms_files: {
    ms_files_search: read,
    ms_files_list: read,
    ms_files_get: read,
    ms_files_read: read,
    ms_files_download: download,
    ms_files_list_access: read,
    ms_files_upload: upload,
    ms_files_create_folder: edit,
    ms_files_move: edit,
    ms_files_copy: edit,
    ms_files_delete: remove,
    ms_files_share: share,
    ms_files_remove_access: share,
  },
  ms_sharepoint: {
    ms_sharepoint_find_sites: read,
    ms_sharepoint_list_libraries: read,
    ms_sharepoint_search_files: read,
    ms_sharepoint_list_files: read,
    ms_sharepoint_read_file: read,
    ms_sharepoint_download_file: download,
    ms_sharepoint_upload_file: { effect: 'edit', localFiles: ['file_path'] },
    ms_sharepoint_create_folder: edit,
    ms_sharepoint_delete_file: remove,
    ms_sharepoint_list_lists: read,
    ms_sharepoint_read_list: read,
  },
  ms_shared_mailbox: {
    ms_shared_mailbox_search: read,
    ms_shared_mailbox_read: read,
    ms_shared_mailbox_read_conversation: read,
    ms_shared_mailbox_save_attachments: saveAttachments,
    ms_shared_mailbox_list_folders: read,
    ms_shared_mailbox_draft_reply: draft,
    ms_shared_mailbox_send: sendWithAttachments,
    ms_shared_mailbox_reply: sendWithAttachments,
    ms_shared_mailbox_forward: sendWithAttachments,
    ms_shared_mailbox_mark: write,
    ms_shared_mailbox_move: write,
    ms_shared_mailbox_delete: remove,
  },
  ms_teams: {
    ms_teams_list_chats: read,
    ms_teams_read_chat: read,
    ms_teams_list_teams: read,
    ms_teams_list_channels: read,
    ms_teams_read_channel: read,
    ms_teams_read_replies: read,
    ms_teams_send_chat_message: send,
    ms_teams_send_channel_message: send,
  },
  ms_directory: {
    ms_directory_search_people: read,
    ms_directory_get_person: read,
    ms_directory_search_groups: read,
    ms_directory_list_group_members: read,
  },
  ms_search: {
    ms_search_everything: read,
  },
} as const satisfies SubConnectorTools;

export type Microsoft365SubConnectorId = keyof typeof microsoft365SubConnectors;

export type Microsoft365ToolName = {
  [Id in Microsoft365SubConnectorId]: keyof (typeof microsoft365SubConnectors)[Id];
}[Microsoft365SubConnectorId];

/** These need a work or school account, and often an administrator's consent. */
export const enterpriseOnlySubConnectorIds: ReadonlySet<Microsoft365SubConnectorId> =
  new Set<Microsoft365SubConnectorId>([
    'ms_sharepoint',
    'ms_shared_mailbox',
    'ms_teams',
    'ms_directory',
  ]);

const tools = new Map<string, ConnectorTool>(
  Object.values(microsoft365SubConnectors).flatMap((group) => Object.entries(group)),
);

export function findMicrosoft365Tool(name: string): ConnectorTool | undefined {
  return tools.get(name);
}

const personalScopes = [
  'User.Read',
  'Mail.ReadWrite',
  'Mail.Send',
  'MailboxSettings.ReadWrite',
  'Calendars.ReadWrite',
  'Contacts.ReadWrite',
  'Tasks.ReadWrite',
  'Notes.ReadWrite',
  'Files.ReadWrite.All',
] as const;

const organizationScopes = [
  'Sites.ReadWrite.All',
  'Mail.ReadWrite.Shared',
  'Mail.Send.Shared',
  'Calendars.ReadWrite.Shared',
  'Chat.ReadWrite',
  'Team.ReadBasic.All',
  'Channel.ReadBasic.All',
  'ChannelMessage.Read.All',
  'ChannelMessage.Send',
  'User.Read.All',
  'GroupMember.Read.All',
] as const;

/** What the user grants at sign-in. The identity library adds the scopes of OpenID Connect. */
export function microsoft365Scopes(isOrganizationMode: boolean): string[] {
  return isOrganizationMode ? [...personalScopes, ...organizationScopes] : [...personalScopes];
}
