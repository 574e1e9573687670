import type { Guest } from '#platform/shell/guests/api.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type {
  StandardWebDocumentMetadata,
  StandardWebGuest,
  StandardWebNotice,
} from '#shared/standard-web/opening.ts';
import type { StandardWebPermission } from '#shared/standard-web/ui-configuration.ts';
import type { SiteSession } from '../sign-on/types.ts';
import type { DocumentPort } from './document-port.ts';

/** What a guest knows of the ticket that it was created for. */
export interface TicketBinding {
  readonly ticketId: string;
  readonly owner: Pick<ShellWindow, 'id' | 'isClosed' | 'page'>;
  admitted(): boolean;
  current(): boolean;
  /** Returns the address to open, and whether the ticket itself checks the guest's document. */
  setup(): { url: string; bridge: boolean };
  documentCurrent?(): boolean;
  /** Set if the guest is a page of the in-app browser. Returns false if that page cannot go there now. */
  navigateInBrowser?(url: string): boolean;
  /** Returns the URL's origin if it belongs to the ticket's application. */
  businessOrigin(url: string): string | undefined;
  /** The guest can no longer show its document. */
  invalidated(): void;
  readonly uiPermissions: Readonly<Partial<Record<StandardWebPermission, object>>>;
  /** The origins whose documents may connect. */
  readonly origins: readonly string[];
  readonly mayUseLoopback: boolean;
  /** The line that a page of the in-app browser has already. */
  readonly port?: DocumentPort;
}

/** Holds while the guest shows the document that it was taken for. */
export interface StandardWebDocumentLease {
  readonly isCurrent: boolean;
  dispose(): void;
}

export interface GuestRecord {
  descriptor: StandardWebGuest;
  previousDescriptor?: StandardWebGuest;
  readonly input: TicketBinding;
  readonly session: SiteSession;
  /** False for a page of the in-app browser, which opens and closes its guest itself. */
  readonly ownsGuest: boolean;
  guest?: Guest;
  readonly port: DocumentPort;
  presented: boolean;
  loaded: boolean;
  sideCloseEligible: boolean;
  presentationSequence: number;
  readonly createdAt: number;
  lastPresentedAt: number;
  releasing: boolean;
  terminated: boolean;
  terminationEpoch: number;
  recoveredTermination: number;
  loadAttempt: number;
  ready: boolean;
  /** The document that holds the port. */
  directDocument?: { generation: number; origin: string };
  /** The owner's page waits for the document's port. */
  waitingForDirect: boolean;
  delivered: boolean;
  closePending: boolean;
  closeRevision: number;
  suspension?: {
    event: Extract<StandardWebNotice, { type: 'suspend-request' }>;
    phase: 'requested' | 'confirmed';
    timer: NodeJS.Timeout;
  };
  metadata?: StandardWebDocumentMetadata;
  permissionDocument?: StandardWebDocumentLease;
}
