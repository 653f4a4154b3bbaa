/**
 * The id and secret by which Google knows this program. The build reads them from a file outside the sources; without
 * it there is no Google Drive. The secret protects nothing, since every copy of the program contains it.
 */
export const googleClient = () => ({
  id: process.env.ORVANE_GOOGLE_CLIENT_ID ?? '',
  secret: process.env.ORVANE_GOOGLE_CLIENT_SECRET ?? '',
})

export function isGoogleConfigured(): boolean {
  const { id, secret } = googleClient()
  return Boolean(id && secret)
}
