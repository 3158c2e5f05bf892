import { Button } from './Button';
import { StatePanel } from './States';

/** Stands in place of a part of the application that only a reload can bring, and lets the person choose the moment. */
export function ReloadOffer() {
  return (
    <StatePanel state="failed" text="This part of the app could not be loaded.">
      <Button variant="outline" size="sm" onClick={() => window.location.reload()}>
        Reload the page
      </Button>
    </StatePanel>
  );
}
