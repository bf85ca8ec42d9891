import { type ComponentProps, useState } from 'react'
import { Tag } from '../../../components/Chip'
import type { GitHubAccount } from '../../../lib/room/records'
import { StatusRow } from '../pieces/StatusRow'
import { avatarAddress } from './githubWords'
import './github.css'

const AVATAR_SIZE = 32

type Who = Pick<GitHubAccount, 'login' | 'type' | 'avatarUrl'>

export function GitHubRow({ who, ...row }: { who: Who } & Omit<ComponentProps<typeof StatusRow>, 'title'>) {
  const title = (
    <>
      <b>{who.login}</b> <Tag>{who.type === 'Organization' ? 'Organization' : 'Personal account'}</Tag>
    </>
  )
  return <StatusRow {...row} lead={<GitHubAvatar key={who.avatarUrl} {...who} />} title={title} />
}

function GitHubAvatar({ login, type, avatarUrl }: Who) {
  const [state, setState] = useState<'loading' | 'loaded' | 'fallback'>(avatarUrl ? 'loading' : 'fallback')
  return (
    <span className="github-avatar" data-type={type} aria-hidden>
      {state !== 'loaded' && login.charAt(0).toUpperCase()}
      {state !== 'fallback' && (
        <img
          src={avatarAddress(avatarUrl, AVATAR_SIZE)}
          alt=""
          referrerPolicy="no-referrer"
          onLoad={() => setState('loaded')}
          onError={() => setState('fallback')}
        />
      )}
    </span>
  )
}
