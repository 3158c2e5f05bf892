import { isDesktopShell } from '../../../platform/shells';
import { openLink } from '../../links/openLink';

/** The address of a plain click on a link that should not simply replace the page; null for any other click. */
function clickedAddress(event: MouseEvent): string | null {
  const isPlain = event.button === 0 && !event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey;
  if (!isDesktopShell() || event.defaultPrevented || !isPlain || !(event.target instanceof Element)) return null;
  const link = event.target.closest('a[href]');
  const address = link?.getAttribute('href')?.trim();
  if (!link || !address || link.hasAttribute('download')) return null;
  return /^(#|javascript:|blob:)/i.test(address) ? null : address;
}

/** In the desktop shell's only window, links open inside the app or in the system's browser. Returns its remover. */
export function installDesktopLinkInterceptor(): () => void {
  const onClick = (event: MouseEvent) => {
    const address = clickedAddress(event);
    if (address) void openLink(address, { event });
  };
  document.addEventListener('click', onClick, true);
  return () => document.removeEventListener('click', onClick, true);
}
