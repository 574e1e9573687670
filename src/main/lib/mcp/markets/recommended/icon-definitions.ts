import type { MicrosoftConnectorId } from '#shared/mcp/recommended.ts';
import type { WindowsIconDefinition } from './app-icons.ts';

/** The applications behind the Apple connectors. */
export const appleApplications: Readonly<Record<string, string>> = {
  calendar: '/System/Applications/Calendar.app',
  contacts: '/System/Applications/Contacts.app',
  mail: '/System/Applications/Mail.app',
  notes: '/System/Applications/Notes.app',
  reminders: '/System/Applications/Reminders.app',
};

const outlook = officeProgram('OUTLOOK.EXE', 'Outlook', 'Outlook (classic)');
const teams: WindowsIconDefinition = {
  shortcuts: ['Microsoft Teams', 'Microsoft Teams (work or school)'],
  executables: [['LOCALAPPDATA', 'Microsoft', 'Teams', 'current', 'Teams.exe']],
};
const oneDrive: WindowsIconDefinition = {
  shortcuts: ['OneDrive'],
  executables: [
    ['LOCALAPPDATA', 'Microsoft', 'OneDrive', 'OneDrive.exe'],
    ['ProgramFiles', 'Microsoft OneDrive', 'OneDrive.exe'],
  ],
};

/** Where the applications behind the parts of Microsoft 365 are found on Windows. */
export const microsoftApplications: Readonly<Record<MicrosoftConnectorId, WindowsIconDefinition>> =
  {
    ms_mail: outlook,
    ms_calendar: outlook,
    ms_contacts: outlook,
    ms_shared_mailbox: outlook,
    ms_todo: { shortcuts: ['Microsoft To Do', 'To Do'], executables: [] },
    ms_notes: officeProgram('ONENOTE.EXE', 'OneNote'),
    ms_files: oneDrive,
    ms_sharepoint: oneDrive,
    ms_teams: teams,
    ms_directory: teams,
    ms_search: { shortcuts: ['Microsoft 365', 'Microsoft 365 Copilot', 'Office'], executables: [] },
  };

function officeProgram(file: string, ...shortcuts: string[]): WindowsIconDefinition {
  const folder = ['Microsoft Office', 'root', 'Office16', file] as const;
  return {
    shortcuts,
    executables: [
      ['ProgramFiles', ...folder],
      ['ProgramFiles(x86)', ...folder],
    ],
  };
}
