import { showErrorToast } from './toast.tsx';
import { getDesktopApi } from '../desktop/desktop-api.ts';

/** Opens a URL outside the application, after the main process has validated it. */
export async function openExternal(url: string): Promise<void> {
  try {
    await getDesktopApi().openExternal?.(url);
  } catch (error) {
    showErrorToast(error, { ADDRESS_REFUSED: 'failure.addressRefused' });
  }
}
