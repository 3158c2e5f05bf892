/**
 * Imports the dashboard only when called, so a bundler can split it off.
 */
export const loadAdminDashboard = async () => (await import('./AdminDashboard')).AdminDashboard;
