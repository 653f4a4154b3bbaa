/**
 * What Google knows this program by. The build puts both in from a file that is not among the sources; without that file
 * the program goes without Google Drive. The secret protects nothing by itself: every copy of the program carries it.
 */
export const googleClient = () => ({
  id: process.env.ORVANE_GOOGLE_CLIENT_ID ?? '',
  secret: process.env.ORVANE_GOOGLE_CLIENT_SECRET ?? '',
})

export function isGoogleConfigured(): boolean {
  const { id, secret } = googleClient()
  return Boolean(id && secret)
}
