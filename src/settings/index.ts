/**
 * Imports the two page components on demand, so bundlers can split them off.
 */
export const loadSettingsPage = async () => (await import('./SettingsPage')).SettingsPage;
export const loadProfilePage = async () => (await import('./profile/ProfilePage')).ProfilePage;
