import { showErrorToast } from '../design/toast.tsx';
import { getDesktopApi } from './desktop-api.ts';

/** Opens an address outside the application, after the main process has checked it. */
export async function openExternal(url: string): Promise<void> {
  try {
    await getDesktopApi().openExternal?.(url);
  } catch (error) {
    showErrorToast(error, { ADDRESS_REFUSED: 'failure.addressRefused' });
  }
}
