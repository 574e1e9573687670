import './page.css';
import { createRoot } from 'react-dom/client';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';

createRoot(document.querySelector('#root')!).render(<GuestView slot="guest" label="Site" />);
