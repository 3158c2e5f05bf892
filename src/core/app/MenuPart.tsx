import { DropdownMenuItem } from '../../kit/DropdownMenu';
import { StateLine } from '../../kit/States';
import { AppPart, type LoadablePart } from './AppPart';

/** The items of a menu, which load when somebody is about to open it. */
export function MenuPart<Props extends object>({ part, props }: { part: LoadablePart<Props>; props: Props }) {
  // It says that the items are loading, and is no item that cannot be used.
  const waiting = (
    <DropdownMenuItem disabled style={{ opacity: 1 }}>
      <StateLine state="loading">Loading...</StateLine>
    </DropdownMenuItem>
  );
  return <AppPart {...{ part, props, waiting }} />;
}

/** For the button that opens such a menu. */
export function loadsAhead({ load }: { load: () => Promise<unknown> }) {
  // A part that fails says so where it is used.
  const begin = () => void load().catch(() => {});
  return { onFocus: begin, onPointerEnter: begin };
}
