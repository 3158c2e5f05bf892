import { CaptureHost } from '../../capture';
import { useAuth } from '../../core/auth/useAuth';
import { refreshWorkspace } from '../pages/workspaceSync';

/** Connects the recorder, Quick Task, shares and the watch with the workspace. */
export function WorkspaceCapture() {
  const { user } = useAuth();
  return user && <CaptureHost user={user} onRefresh={refreshWorkspace} />;
}
