// Shows the start screen before the page's own code runs. Text can already be typed.
{
  const runPage = () => {
    document.head.append(document.querySelector('#page-scripts').content);
    return import(document.querySelector('#page-code').href);
  };
  const read = (key) => {
    try {
      return JSON.parse(localStorage.getItem(key));
    } catch {
      return null;
    }
  };
  const choice = read('language') ?? 'system';
  const language = choice === 'system' ? navigator.language : choice;
  const template = document.querySelector(`#start-screen-${/^zh\b/i.test(language) ? 'zh' : 'en'}`);
  const isHome = /^(#\/new-chat\b.*)?$/.test(location.hash);
  // Before the tour, the page begins with the sign-in.
  if (template && isHome && read('onboarding-seen')) {
    const screen = document.createElement('div');
    screen.id = 'start-screen';
    screen.className = 'fixed inset-0 z-10 bg-canvas';
    screen.append(template.content);

    const sidebar = screen.querySelector('nav').parentElement;
    sidebar.style.width = `${read('sidebar-width') ?? 260}px`;
    if (read('sidebar-shown') === false || matchMedia('(max-width: 760px)').matches) {
      screen.querySelector('main > header').prepend(sidebar.querySelector('button'));
      sidebar.nextElementSibling.remove();
      sidebar.remove();
    }

    const box = screen.querySelector('textarea');
    box.addEventListener('compositionstart', () => (box.dataset.isComposing = ''));
    box.addEventListener('compositionend', () => delete box.dataset.isComposing);
    const sent = [];
    box.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.shiftKey || event.altKey || event.isComposing) return;
      event.preventDefault();
      if (!box.value.trim()) return;
      // The page sends them as soon as it can.
      sent.push(box.value);
      box.dataset.sent = JSON.stringify(sent);
      box.value = '';
    });
    document.body.append(screen);
    box.focus();

    // The page's code would keep the browser from drawing the screen. A covered window may draw nothing.
    requestAnimationFrame(() => setTimeout(runPage));
    setTimeout(runPage, document.hidden ? 0 : 200);
  } else void runPage();
}
