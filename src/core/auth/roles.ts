/** Operators: those who may see the administration. */
export const isOwnerOrAdminRole = (role: unknown): boolean => role === 'owner' || role === 'admin';
