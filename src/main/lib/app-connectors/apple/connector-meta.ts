import {
  type AppleConnectorId,
  appleConnectorIds,
  getApplePoolName,
} from '#shared/app-connectors/apple.ts';

interface AppleConnectorMeta {
  /** The application's name in messages and logs. */
  appName: string;
  /** The name of the connector's record and of its entry in the client pool. */
  poolName: string;
  /** The name that agents see before the tools' names. */
  displayName: string;
  /** The preference that says whether the connector is on. */
  settingKey:
    | 'appleCalendarEnabled'
    | 'appleContactsEnabled'
    | 'appleMailEnabled'
    | 'appleNotesEnabled'
    | 'appleRemindersEnabled';
}

export const APPLE_CONNECTORS_META: Readonly<Record<AppleConnectorId, AppleConnectorMeta>> = {
  calendar: {
    appName: 'Calendar',
    poolName: getApplePoolName('calendar'),
    displayName: 'AppleCalendar',
    settingKey: 'appleCalendarEnabled',
  },
  contacts: {
    appName: 'Contacts',
    poolName: getApplePoolName('contacts'),
    displayName: 'AppleContacts',
    settingKey: 'appleContactsEnabled',
  },
  mail: {
    appName: 'Mail',
    poolName: getApplePoolName('mail'),
    displayName: 'AppleMail',
    settingKey: 'appleMailEnabled',
  },
  notes: {
    appName: 'Notes',
    poolName: getApplePoolName('notes'),
    displayName: 'AppleNotes',
    settingKey: 'appleNotesEnabled',
  },
  reminders: {
    appName: 'Reminders',
    poolName: getApplePoolName('reminders'),
    displayName: 'AppleReminders',
    settingKey: 'appleRemindersEnabled',
  },
};

/** The lifecycle record of the Apple connectors as a whole. */
export const APPLE_LIFECYCLE_ID = 'apple';

export function getAppleChildLifecycleId(id: AppleConnectorId): string {
  return `${APPLE_LIFECYCLE_ID}:${id}`;
}

export function isAppleConnectorId(id: string): id is AppleConnectorId {
  return (appleConnectorIds as readonly string[]).includes(id);
}
