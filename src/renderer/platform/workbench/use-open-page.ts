import { showErrorToast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { openExternal } from '../design/open-external.ts';

/** Returns a function that opens one of the user's published pages in the browser, even if it is restricted. */
export function useOpenPage(): (domain: string) => void {
  const { pages } = useRpc();
  return (domain) => {
    pages.getOwnerUrl
      .query({ domain })
      .then(openExternal, (error) => showErrorToast(error, { 'page-not-found': 'pages.gone' }));
  };
}
