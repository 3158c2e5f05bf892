import { isDesktopShell } from '../../../platform/shells';
import { openLink } from '../../links/openLink';

/** The link of a plain click that should not simply replace the page; null for any other click. */
function clickedLink(event: MouseEvent): { address: string; isOwnPath: boolean } | null {
  const isPlain = event.button === 0 && !event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey;
  if (!isDesktopShell() || event.defaultPrevented || !isPlain || !(event.target instanceof Element)) return null;
  const link = event.target.closest('a[href]');
  const address = link?.getAttribute('href')?.trim();
  if (!link || !address || link.hasAttribute('download')) return null;
  if (/^(#|javascript:|blob:)/i.test(address)) return null;
  return { address, isOwnPath: /^\/(?![/\\])/.test(address) && !link.hasAttribute('target') };
}

/** In the desktop shell's only window, links open inside the app or in the system's browser. Returns its remover. */
export function installDesktopLinkInterceptor(): () => void {
  const onClick = (event: MouseEvent) => {
    const link = clickedLink(event);
    // Whoever drew a link between the app's screens hears of the click first: a menu closes, a row is marked.
    if (link && !(link.isOwnPath && event.eventPhase === Event.CAPTURING_PHASE)) void openLink(link.address, { event });
  };
  document.addEventListener('click', onClick, true);
  document.addEventListener('click', onClick);
  return () => {
    document.removeEventListener('click', onClick, true);
    document.removeEventListener('click', onClick);
  };
}
