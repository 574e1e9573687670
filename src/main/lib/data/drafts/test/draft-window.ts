import type { DraftWindow } from '../draft-leases.ts';

export const mainWindow: DraftWindow = { id: 'main', storageId: 'main', isClosed: () => false };
